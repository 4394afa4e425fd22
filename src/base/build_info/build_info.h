// The version and revision of this build. It is a library of its own so that a new commit relinks
// only the programs that show their revision, and not everything that uses base.

#pragma once

#include <string_view>

namespace kelbrant::build_info {

// "0.1.0"
std::string_view version();

// "4ef66420c1d3"
std::string_view revision();

// "2025-01-31 09:05 UTC"
std::string_view time();

// "0.1.0@4ef66420c1d3 built 2025-01-31 09:05 UTC". Outside a git checkout the revision is twelve
// zeros. The time is SOURCE_DATE_EPOCH if that is set, or else when this revision was first built.
std::string_view line();

}  // namespace kelbrant::build_info
