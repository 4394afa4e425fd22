// What changed between two texts, as one hunk of a unified diff.

#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace kelbrant::pack {

struct Hunk {
  std::string text;
  bool shortened = false;
};

// At most `limit` bytes, in whole lines. If they do not suffice, the hunk shows the first of the
// changed lines, or nothing. It takes time linear in the texts.
Hunk unified_hunk(std::string_view before, std::string_view after, uint64_t limit);

}  // namespace kelbrant::pack
