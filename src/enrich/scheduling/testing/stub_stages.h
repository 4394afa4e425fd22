// A pipeline without any stage logic: each stage asks the model the same question, and together
// they write one entity.

#pragma once

#include <memory>
#include <span>
#include <string_view>
#include <utility>
#include <vector>

#include <fmt/core.h>

#include "base/text/hex.h"
#include "enrich/stages/stage_runner.h"
#include "graph/builtins/names.h"
#include "inference/model/json.h"

namespace kelbrant::enrich {

inline inference::ChatRequest stub_stage_request(const Uuid16& episode, pb::EnrichState target) {
  return inference::ChatRequest::user_prompt(
      inference::PipelineRole::kExtractor, "replay-stub", "stub-v1",
      fmt::format("stub-enrich:{}:{}", to_hex(episode.view()), std::to_underlying(target)));
}

class StubStages : public StageRunner {
 public:
  explicit StubStages(std::shared_ptr<inference::InferenceBackend> backend)
      : backend_(std::move(backend)) {}

  Result<std::vector<Result<Bytes>>> run(pb::EnrichState target, std::span<const Episode> episodes,
                                         const inference::CallOptions& options) const override {
    std::vector<Result<Bytes>> outputs;
    for (const auto& [episode, checkpoint] : episodes) {
      const inference::Json answer =
          TRY(backend_->structured_json(stub_stage_request(episode, target),
                                        {.name = "Stub", .schema = {{"type", "object"}}}, options));
      outputs.emplace_back(inference::to_text(answer));
    }
    return outputs;
  }
  Result<bool> is_stale(pb::EnrichState, const Episode&, ByteView,
                        const inference::CallOptions&) const override {
    return false;
  }
  Result<Bytes> write(exec::GraphChanges& changes, pb::EnrichState target, const Episode& episode,
                      Bytes output) const override {
    if (target == pb::EnrichState::kCommitted) {
      pb::NodeRecord entity =
          changes.new_node(derived_uuid(episode.first, "persist-entity"), graph::labels::kEntity);
      entity.name = fmt::format("stub-entity-{}", to_hex(episode.first.view()));
      TRY(changes.put(std::move(entity)));
    }
    return output;
  }

 private:
  const std::shared_ptr<inference::InferenceBackend> backend_;
};

}  // namespace kelbrant::enrich
