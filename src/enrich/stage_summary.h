// What a stage of enrichment has produced, in short, for the debug log.

#pragma once

#include <optional>
#include <string>

#include "base/bytes.h"
#include "base/debug_sink.h"
#include "wire/pb/records.h"

namespace kelbrant::enrich {

struct StageSummary {
  std::string title;
  std::string output_summary;
  std::string output_full;
  DebugStage stage = DebugStage::kExtraction;
};

// Nothing for the first and the last stage, which have nothing to tell.
std::optional<StageSummary> summarize_stage(pb::EnrichState target, ByteView output);

}  // namespace kelbrant::enrich
