// Who may see what. The reads of this room return records whatever their tags: their callers test.

#pragma once

#include <algorithm>
#include <optional>
#include <span>
#include <variant>
#include <vector>

#include "base/bytes.h"
#include "storage/ids.h"

namespace kelbrant::graph {

// Whether a caller with these tags may see a record whose `acl_tag` is `stored`. A caller without
// a list sees everything; one with a list never sees a record whose tag is improper.
inline bool acl_admits_tag(std::optional<std::span<const storage::AclTag>> allowed,
                           ByteView stored) {
  if (!allowed) return true;
  const auto tag = storage::AclTag::from_bytes(stored);
  return tag && std::ranges::find(*allowed, *tag) != allowed->end();
}

// Whose records a search of an index may find.
struct AclFilter {
  struct Unrestricted {};
  // Everything but the records of installed packs.
  struct NonPack {};
  // Only those with one of these tags.
  using Tags = std::vector<storage::AclTag>;

  std::variant<Unrestricted, NonPack, Tags> scope;
};

}  // namespace kelbrant::graph
