#include "enrich/transitions.h"

#include <limits>

#include "graph/identity.h"

namespace kelbrant::enrich {
namespace {

int64_t later(int64_t now_us, int64_t duration_us) {
  int64_t sum = 0;
  if (!__builtin_add_overflow(now_us, duration_us, &sum)) return sum;
  return duration_us > 0 ? std::numeric_limits<int64_t>::max()
                         : std::numeric_limits<int64_t>::min();
}

pb::Effect checkpoint_effect(const Uuid16& episode, pb::EnrichCheckpoint checkpoint,
                             pb::EnrichState expected) {
  return pb::Effect::put_enrichment({.episode_uuid = episode.to_bytes(),
                                     .checkpoint = std::move(checkpoint),
                                     .expect_state = expected});
}

}  // namespace

pb::EffectsBatch single_checkpoint_batch(uint32_t shard, const Uuid16& episode,
                                         pb::EnrichCheckpoint checkpoint, pb::EnrichState expected,
                                         int64_t batch_us) {
  pb::EffectsBatch batch{.shard_id = shard, .created_at_us = batch_us};
  batch.effects.push_back(checkpoint_effect(episode, std::move(checkpoint), expected));
  return batch;
}

pb::EffectsBatch lease_batch(uint32_t shard, const std::vector<Episode>& episodes,
                             std::string_view holder, int64_t now_us, int64_t duration_us,
                             int64_t batch_us) {
  pb::EffectsBatch batch{.shard_id = shard, .created_at_us = batch_us};
  for (const auto& [episode, read] : episodes) {
    pb::EnrichCheckpoint leased = read;
    leased.lease = {.worker_node = std::string(holder),
                    .expires_at_us = later(now_us, duration_us)};
    batch.effects.push_back(checkpoint_effect(episode, std::move(leased), read.state));
  }
  return batch;
}

pb::EffectsBatch retry_batch(uint32_t shard, const Uuid16& episode, pb::EnrichCheckpoint checkpoint,
                             uint32_t attempt, std::string_view holder, int64_t now_us,
                             int64_t batch_us) {
  checkpoint.attempt = attempt;
  checkpoint.lease = {.worker_node = std::string(holder),
                      .expires_at_us = later(now_us, kRetries.pause_us(attempt))};
  const pb::EnrichState state = checkpoint.state;
  return single_checkpoint_batch(shard, episode, std::move(checkpoint), state, batch_us);
}

pb::EffectsBatch fail_batch(uint32_t shard, const Uuid16& episode, pb::EnrichCheckpoint checkpoint,
                            pb::EnrichState stage, std::string error_text, int64_t batch_us) {
  const pb::EnrichState expected = checkpoint.state;
  checkpoint.state = pb::EnrichState::kFailed;
  checkpoint.stage = std::to_underlying(stage);
  checkpoint.stage_output_blob = std::move(error_text);
  checkpoint.attempt = kRetries.attempts;
  checkpoint.lease.reset();
  return single_checkpoint_batch(shard, episode, std::move(checkpoint), expected, batch_us);
}

pb::EffectsBatch build_stage_batch(uint32_t shard, const Uuid16& episode, pb::EnrichState target,
                                   Bytes output, pb::EnrichCheckpoint checkpoint,
                                   int64_t batch_us) {
  const pb::EnrichState expected = checkpoint.state;
  checkpoint.state = target;
  checkpoint.stage = std::to_underlying(target);
  checkpoint.stage_output_blob = std::move(output);
  checkpoint.attempt = 0;
  checkpoint.lease.reset();
  Bytes request_id = stage_request_id(episode, target, checkpoint.replay_generation);
  pb::EffectsBatch batch =
      single_checkpoint_batch(shard, episode, std::move(checkpoint), expected, batch_us);
  batch.request_id = std::move(request_id);
  return batch;
}

Bytes stage_request_id(const Uuid16& episode, pb::EnrichState target, uint32_t replay_generation) {
  Bytes id = "en";
  id += episode.view();
  id += static_cast<char>(target);
  if (replay_generation > 0) append_be(id, replay_generation);
  return id;
}

Uuid16 derived_uuid(const Uuid16& episode, std::string_view name) {
  return graph::identity::uuid_of_parts("kelbrant.enrich.derived.v1", {episode.view(), name});
}

}  // namespace kelbrant::enrich
