// The invented names in the examples of the built-in prompts. Small models copy examples into their
// answers, and these names reveal it.

#pragma once

#include <algorithm>
#include <array>
#include <string>
#include <string_view>

#include "base/text/ascii.h"

namespace kelbrant::inference {

// In lower case; 9471 is the year of all dates.
inline constexpr std::array<std::string_view, 10> kExampleNames{
    "copperlark",  "copperlane",   "bellwhistle", "moonfeather", "applewhale",
    "pepperwagon", "silverbucket", "moonplum",    "cloudnut",    "9471"};

// Whether a text of an answer has such a name that the material of the question lacks.
inline bool is_copied_from_example(std::string_view answer, std::string_view material) {
  const std::string text = to_lower(answer);
  return std::ranges::any_of(kExampleNames, [&](std::string_view name) {
    return text.contains(name) && !to_lower(material).contains(name);
  });
}

}  // namespace kelbrant::inference
