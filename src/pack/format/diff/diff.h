// The differences between two packs, such as two versions of one. Packs come from strangers, so the
// result is bounded in number and in size.

#pragma once

#include <cstdint>

#include "pack/format/bounded_string.h"
#include "pack/format/canonical_pack.h"
#include "wire/pb/pack.h"

namespace kelbrant::pack {

struct PackDiffLimits {
  uint64_t max_entries = 0;      // items and warnings; and as many changed fields
  uint64_t max_value_bytes = 0;  // of a field's path, and of each of its two values
  uint64_t max_hunk_bytes = 0;   // of a unified diff
};

// `truncated` tells whether a limit has left anything out.
pb::PackDiff diff(const CanonicalPack& base, const CanonicalPack& target,
                  const PackDiffLimits& limits);

// Appends a property's value: `1.5`, `"text"`, `[1,true]`, `{key:"text"}`.
void render_value(const pb::PackValue& value, BoundedString& out);

}  // namespace kelbrant::pack
