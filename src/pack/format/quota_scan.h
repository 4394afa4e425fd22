// Checks encoded messages against the limits before they are decoded, and items before they are
// written. It takes one pass over the bytes, and recurses no deeper than `max_value_depth`.

#pragma once

#include <cstdint>

#include "base/bytes.h"
#include "pack/format/item.h"
#include "pack/format/limits.h"
#include "pack/format/pack_error.h"

namespace kelbrant::pack {

// Adds up the quotas over all items of a pack.
class QuotaScan {
 public:
  explicit QuotaScan(const PackLimits& limits) : limits_(limits) {}

  Result<> add(ItemKind kind, ByteView item);

  // How far messages are nested in the deepest item so far; the item itself is at level 0.
  uint64_t deepest_level() const { return deepest_level_; }

 private:
  Result<> record(ByteView record, uint32_t texts, uint32_t properties, uint32_t references);
  Result<> citation(ByteView citation);
  Result<> evidence(ByteView evidence);
  Result<> property(ByteView property, uint64_t depth, uint64_t level);
  Result<> value(ByteView value, uint64_t depth, uint64_t level);
  Result<> text(ByteView text) const;
  Result<> reference();

  const PackLimits limits_;
  uint64_t properties_ = 0;
  uint64_t references_ = 0;
  uint64_t evidence_bytes_ = 0;
  uint64_t deepest_level_ = 0;
};

// `frame_count` is that of the file's header.
Result<> scan_manifest(ByteView manifest, uint32_t frame_count, const PackLimits& limits);
Result<> scan_attestation(ByteView attestation, const PackLimits& limits);

}  // namespace kelbrant::pack
