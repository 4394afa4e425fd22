// How much one pack may cost its reader. Packs come from strangers, so every length and count in a
// file is held against one of these before anything is allocated for it.

#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <string_view>

#include "pack/format/pack_error.h"

namespace kelbrant::pack {

struct PackLimits {
  uint64_t max_artifact_bytes = 512 << 20;          // the file
  uint64_t max_uncompressed_bytes = 1 << 30;        // the manifest and all payloads
  uint64_t max_total_uncompressed_bytes = 1 << 30;  // the same; the smaller one counts
  uint64_t max_frame_bytes = 8 << 20;               // the manifest, or one payload
  uint64_t max_compression_ratio = 100;             // of one frame
  uint64_t max_records = 1'000'000;                 // nodes and edges
  uint64_t max_citations = 1'000'000;
  uint64_t max_evidence = 1'000'000;
  uint32_t max_frames = 131'072;           // and entries of each list in the manifest
  uint64_t max_evidence_bytes = 64 << 20;  // the content of all evidence
  uint64_t max_evidence_item_bytes = 8 << 20;
  uint64_t max_text_bytes = 1 << 20;    // one text, in UTF-8
  uint64_t max_references = 4'000'000;  // from one item to another
  uint64_t max_properties = 1'000'000;  // entries of objects included
  uint64_t max_value_depth = 64;        // a property's own value is at depth 1

  uint64_t effective_uncompressed_limit() const {
    return std::min(max_uncompressed_bytes, max_total_uncompressed_bytes);
  }

  // With every limit above its default lowered to that: a configuration can only tighten them.
  PackLimits at_most_defaults() const;
};

// No node installs a pack beyond the limits below, so none is exported. The format allows more.
inline constexpr size_t kMaxCitationsOfRecord = 16;
// Each record is stored with a copy of the summaries of its citations.
inline constexpr uint64_t kMaxCitedBytes = 64 << 20;
// How far messages are nested in a property, which is itself at level 0.
inline constexpr int kMaxPropertyLevel = 93;

inline Result<> enforce_limit(std::string_view quantity, uint64_t observed, uint64_t limit) {
  if (observed > limit) [[unlikely]] {
    return fail(PackError::limit_exceeded(quantity, observed, limit));
  }
  return {};
}

inline Result<uint64_t> add_declared(std::string_view quantity, uint64_t sum, uint64_t addend) {
  if (__builtin_add_overflow(sum, addend, &sum)) {
    return refuse<PackError::kDeclaredSizeOverflow>(quantity);
  }
  return sum;
}

}  // namespace kelbrant::pack
