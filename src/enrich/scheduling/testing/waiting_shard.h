// The fixture for tests of scheduling: a shard with turns that wait, and stages that do as they are
// told and remember what they were asked.

#pragma once

#include <algorithm>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "base/testing/manual_clock.h"
#include "base/threads/mutex.h"
#include "enrich/scheduling/pool.h"
#include "enrich/scheduling/testing/stub_stages.h"
#include "exec/testing/searched_shard.h"
#include "graph/episode.h"
#include "graph/queues/checkpoints.h"
#include "graph/queues/sessions.h"
#include "inference/model/testing/replay_inference.h"

namespace kelbrant::enrich {

class ScriptedStages final : public StubStages {
 public:
  ScriptedStages() : StubStages(nullptr) {}

  struct Asked {
    pb::EnrichState target{};
    std::vector<Uuid16> episodes;

    bool operator==(const Asked&) const = default;
  };

  // Called before a stage gives its outputs, which may fail instead.
  std::function<Result<>(const Asked& asked)> on_run = [](const Asked&) { return Result<>(); };
  std::function<bool(const Episode& episode)> on_stale = [](const Episode&) { return false; };

  // All runs so far, or those of one target.
  std::vector<Asked> asked(std::optional<pb::EnrichState> target = {}) const {
    const MutexLock lock(mutex_);
    std::vector<Asked> found = asked_;
    std::erase_if(found, [&](const Asked& one) { return target && one.target != *target; });
    return found;
  }

  Result<std::vector<Result<Bytes>>> run(pb::EnrichState target, std::span<const Episode> episodes,
                                         const inference::CallOptions&) const override {
    Asked now{.target = target};
    for (const auto& [episode, checkpoint] : episodes) now.episodes.push_back(episode);
    {
      const MutexLock lock(mutex_);
      asked_.push_back(now);
    }
    TRY(on_run(now));
    return std::vector<Result<Bytes>>(episodes.size(), Bytes("{}"));
  }
  Result<bool> is_stale(pb::EnrichState, const Episode& episode, ByteView,
                        const inference::CallOptions&) const override {
    return on_stale(episode);
  }

 private:
  mutable Mutex mutex_;
  mutable std::vector<Asked> asked_ GUARDED_BY(mutex_);
};

class WaitingShard {
 public:
  std::shared_ptr<EnrichmentWorker> make_worker(std::string node_id = "n1",
                                                std::shared_ptr<const StageRunner> runner = {}) {
    return std::make_shared<EnrichmentWorker>(
        WorkerCollaborators{.node_id = std::move(node_id),
                            .engine = shard.engine(),
                            .stages = runner ? runner : stages,
                            .prompts = prompts,
                            .memory_ops = ops,
                            .clock = &clock});
  }

  Uuid16 add_turn(std::string group, std::string session, std::string content,
                  pb::EnrichMode mode = pb::EnrichMode::kBackground) {
    const exec::Engine& engine = *shard.engine();
    const Uuid16 uuid = graph::session_uuid_from_id(group, session);
    rivize::Txn txn = engine.store().begin();
    const uint64_t seq = must(graph::next_session_seq(engine.at(txn), uuid));
    graph::CanonicalEpisode turn = graph::canonicalize({.group_id = std::move(group),
                                                        .session_id = std::move(session),
                                                        .content = std::move(content),
                                                        .enrich_mode = mode},
                                                       uuid, seq, clock.now_us(), {});
    shard.put({pb::Effect::append_session_message(std::move(turn.append)),
               pb::Effect::put_enrichment(std::move(turn.enrichment))});
    return turn.episode_uuid;
  }

  std::optional<pb::EnrichCheckpoint> checkpoint(const Uuid16& episode) const {
    const exec::Engine& engine = *shard.engine();
    return must(graph::get_enrichment(engine.store(), engine.shard(), episode));
  }
  pb::EnrichState state(const Uuid16& episode) const { return checkpoint(episode)->state; }
  Episode read(const Uuid16& episode) const { return {episode, *checkpoint(episode)}; }

  exec::SearchedShard shard;
  ManualClock clock;
  const std::shared_ptr<ScriptedStages> stages = std::make_shared<ScriptedStages>();
  const std::shared_ptr<inference::PromptRegistry> prompts =
      std::make_shared<inference::PromptRegistry>();
  const std::shared_ptr<MemoryOpRegistry> ops = std::make_shared<MemoryOpRegistry>();
};

}  // namespace kelbrant::enrich
