#include "enrich/scheduling/stage_runner.h"

#include "inference/model/json.h"

namespace kelbrant::enrich {
namespace {

class GraphStages final : public StageRunner {
 public:
  explicit GraphStages(std::shared_ptr<const Stages> stages) : stages_(std::move(stages)) {}

  Result<std::vector<Bytes>> run(pb::EnrichState target, std::span<const Episode> episodes,
                                 const inference::CallOptions& options) const override {
    return stages_->run(target, episodes, options);
  }
  Result<bool> is_stale(pb::EnrichState target, const Episode& episode, ByteView output,
                        const inference::CallOptions& options) const override {
    return stages_->is_stale(target, episode, output, options);
  }
  Result<StageEffects> effects(const graph::Store& store, uint32_t shard, pb::EnrichState target,
                               const Episode& episode, Bytes output,
                               int64_t now_us) const override {
    return stage_effects(store, shard, target, episode, std::move(output), now_us);
  }

 private:
  const std::shared_ptr<const Stages> stages_;
};

class StubStages final : public StageRunner {
 public:
  explicit StubStages(std::shared_ptr<inference::InferenceBackend> backend)
      : backend_(std::move(backend)) {}

  Result<std::vector<Bytes>> run(pb::EnrichState target, std::span<const Episode> episodes,
                                 const inference::CallOptions& options) const override {
    std::vector<Bytes> outputs;
    for (const auto& [episode, checkpoint] : episodes) {
      const inference::Json answer =
          TRY(backend_->structured_json(stub_stage_request(episode, target),
                                        {.name = "Stub", .schema = {{"type", "object"}}}, options));
      outputs.push_back(inference::to_text(answer));
    }
    return outputs;
  }
  Result<bool> is_stale(pb::EnrichState, const Episode&, ByteView,
                        const inference::CallOptions&) const override {
    return false;
  }
  Result<StageEffects> effects(const graph::Store&, uint32_t, pb::EnrichState target,
                               const Episode& episode, Bytes output,
                               int64_t now_us) const override {
    StageEffects effects{.output = std::move(output)};
    if (target == pb::EnrichState::kCommitted) {
      effects.effects.push_back(stub_entity(episode.first, now_us));
    }
    return effects;
  }

 private:
  const std::shared_ptr<inference::InferenceBackend> backend_;
};

}  // namespace

std::shared_ptr<const StageRunner> run_stages(std::shared_ptr<const Stages> stages) {
  return std::make_shared<GraphStages>(std::move(stages));
}

std::shared_ptr<const StageRunner> run_stubs(std::shared_ptr<inference::InferenceBackend> backend) {
  return std::make_shared<StubStages>(std::move(backend));
}

}  // namespace kelbrant::enrich
