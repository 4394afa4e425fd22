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

}  // namespace

pb::Effect put_checkpoint(Episode episode, pb::EnrichState expected) {
  return pb::Effect::put_enrichment({.episode_uuid = episode.first.to_bytes(),
                                     .checkpoint = std::move(episode.second),
                                     .expect_state = expected});
}

pb::Effect claim_episode(Episode episode, std::string_view holder, int64_t now_us,
                         int64_t duration_us) {
  auto& [uuid, checkpoint] = episode;
  checkpoint.lease = {.worker_node = std::string(holder),
                      .expires_at_us = later(now_us, duration_us)};
  const pb::EnrichState state = checkpoint.state;
  return put_checkpoint(std::move(episode), state);
}

pb::Effect park_episode(Episode episode, uint32_t attempt, std::string_view holder,
                        int64_t now_us) {
  episode.second.attempt = attempt;
  return claim_episode(std::move(episode), holder, now_us, kRetries.pause_us(attempt));
}

pb::Effect give_up_episode(Episode episode, pb::EnrichState stage, std::string error_text) {
  auto& [uuid, checkpoint] = episode;
  const pb::EnrichState expected = checkpoint.state;
  checkpoint.state = pb::EnrichState::kFailed;
  checkpoint.stage = std::to_underlying(stage);
  checkpoint.stage_output_blob = std::move(error_text);
  checkpoint.attempt = kRetries.attempts;
  checkpoint.lease.reset();
  return put_checkpoint(std::move(episode), expected);
}

void advance_episode(pb::EffectsBatch& batch, Episode episode, pb::EnrichState target,
                     Bytes output) {
  auto& [uuid, checkpoint] = episode;
  const pb::EnrichState expected = checkpoint.state;
  checkpoint.state = target;
  checkpoint.stage = std::to_underlying(target);
  checkpoint.stage_output_blob = std::move(output);
  checkpoint.attempt = 0;
  checkpoint.lease.reset();
  batch.request_id = stage_request_id(uuid, target, checkpoint.replay_generation);
  batch.effects.push_back(put_checkpoint(std::move(episode), expected));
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
