#include "pack/format/limits.h"

namespace kelbrant::pack {

PackLimits PackLimits::at_most_defaults() const {
  PackLimits lowered = *this;
  const PackLimits defaults;
  const auto lower = [&]<typename... T>(T PackLimits::*... limits) {
    ((lowered.*limits = std::min(lowered.*limits, defaults.*limits)), ...);
  };
  lower(&PackLimits::max_artifact_bytes, &PackLimits::max_uncompressed_bytes,
        &PackLimits::max_total_uncompressed_bytes, &PackLimits::max_frame_bytes,
        &PackLimits::max_compression_ratio, &PackLimits::max_records, &PackLimits::max_citations,
        &PackLimits::max_evidence, &PackLimits::max_frames, &PackLimits::max_evidence_bytes,
        &PackLimits::max_evidence_item_bytes, &PackLimits::max_text_bytes,
        &PackLimits::max_references, &PackLimits::max_properties, &PackLimits::max_value_depth);
  return lowered;
}

}  // namespace kelbrant::pack
