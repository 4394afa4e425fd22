// What a worker runs: the stages of enrichment, or in tests of scheduling a stand-in that asks one
// question a stage and writes next to nothing.

#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <utility>
#include <vector>

#include "enrich/error.h"
#include "enrich/stages/effects.h"
#include "enrich/stages/stages.h"
#include "enrich/transitions.h"

namespace kelbrant::enrich {

// Any thread may use it. The methods are those of `Stages`, and `stage_effects`.
class StageRunner {
 public:
  virtual ~StageRunner() = default;

  virtual Result<std::vector<Bytes>> run(pb::EnrichState target, std::span<const Episode> episodes,
                                         const inference::CallOptions& options) const = 0;
  virtual Result<bool> is_stale(pb::EnrichState target, const Episode& episode, ByteView output,
                                const inference::CallOptions& options) const = 0;
  virtual Result<StageEffects> effects(const graph::Store& store, uint32_t shard,
                                       pb::EnrichState target, const Episode& episode, Bytes output,
                                       int64_t now_us) const = 0;
};

std::shared_ptr<const StageRunner> run_stages(std::shared_ptr<const Stages> stages);

std::shared_ptr<const StageRunner> run_stubs(std::shared_ptr<inference::InferenceBackend> backend);

}  // namespace kelbrant::enrich
