// enrich_bench DIR [WORKLOAD...]
//
// The cost of enrichment without the time of the models, which answer by script: three entities and
// two facts a turn.
//
//   sessions      1,000 sessions of 50 groups with one turn each, once with models that answer at
//                 once and once with some that take 200 ms
//   grown         one more turn of a session that is all about one person, after 100 turns and
//                 after 10,000
//   waiting       what the scheduler holds in memory of 100,000 turns that wait in 100 sessions
//
// A turn in a hundred times the data may cost at most five times as much, and the scheduler may
// hold at most 100 MiB. Otherwise the program ends with status 1.

#include <atomic>
#include <chrono>
#include <cstdio>
#include <string>
#include <thread>
#include <vector>

#include <fmt/core.h>
#include <malloc.h>

#include "base/testing/test.h"
#include "enrich/scheduling/pool.h"
#include "enrich/stages/stages.h"
#include "exec/engine.h"
#include "exec/write/changes.h"
#include "graph/builtins/names.h"
#include "graph/episode.h"
#include "graph/queues/checkpoints.h"
#include "graph/queues/pending.h"
#include "graph/records.h"
#include "instant_models.h"
#include "workloads.h"

namespace kelbrant::bench {
namespace {

using enrich::Uuid16;
using std::chrono::milliseconds;
using std::chrono::steady_clock;

std::atomic<bool> all_musts_hold = true;

class ScriptedModel final : public inference::InferenceBackend {
 public:
  explicit ScriptedModel(milliseconds delay) : delay_(delay) {}

  uint64_t calls() const { return calls_; }

  inference::Result<inference::ChatReply> chat(const inference::ChatRequest&,
                                               const inference::CallOptions&) override {
    return fail(inference::InferError::unsupported("chat"));
  }
  inference::Result<Json> structured_json(const inference::ChatRequest& request,
                                          const inference::AnswerSchema& answer,
                                          const inference::CallOptions&) override {
    take_time();
    return understand(answer.schema, request.messages.back().content);
  }
  inference::Result<std::vector<inference::Embedding>> embed(
      const std::vector<std::string>& texts, const inference::CallOptions&) override {
    take_time();
    std::vector<inference::Embedding> vectors;
    for (const std::string& text : texts) vectors.push_back(bench::embed(text));
    return vectors;
  }
  inference::Result<std::vector<float>> rerank(std::string_view, const std::vector<std::string>&,
                                               const inference::CallOptions&) override {
    return fail(inference::InferError::unsupported("rerank"));
  }
  pb::Capabilities capabilities() const override {
    return {.chat = true, .structured = true, .embeddings = true};
  }
  pb::CostModel cost_model() const override { return {}; }

 private:
  void take_time() {
    ++calls_;
    std::this_thread::sleep_for(delay_);
  }

  const milliseconds delay_;
  std::atomic<uint64_t> calls_ = 0;
};

// A shard whose turns are enriched when it is told to.
class Shard {
 public:
  Shard(const std::string& dir, milliseconds delay)
      : engine_(must(exec::Engine::open(dir))), model_(std::make_shared<ScriptedModel>(delay)) {
    const auto prompts = std::make_shared<inference::PromptRegistry>();
    const auto roles = std::make_shared<inference::SharedRoleRegistry>();
    roles->change([](inference::RoleRegistry& registry) {
      registry.register_profile(
          {.id = "p", .model = "m", .capabilities = {.chat = true, .embeddings = true}});
      using inference::PipelineRole;
      for (const PipelineRole role :
           {PipelineRole::kExtractor, PipelineRole::kReflexion, PipelineRole::kResolver,
            PipelineRole::kTemporal, PipelineRole::kInvalidator, PipelineRole::kEmbedder}) {
        registry.assign(role, "p");
      }
    });
    auto stages = std::make_shared<enrich::Stages>(engine_, model_, prompts, roles,
                                                   enrich::StageConfiguration{});
    pool_ = std::make_unique<enrich::EnrichmentPool>(
        std::make_shared<enrich::EnrichmentWorker>(
            enrich::WorkerCollaborators{.node_id = "bench",
                                        .engine = engine_,
                                        .stages = std::move(stages),
                                        .prompts = prompts,
                                        .memory_ops = ops_}),
        enrich::EnrichSettings{});
  }

  void add(const std::string& group, uint64_t session, uint64_t seq, std::string text) {
    const std::string name = fmt::format("s{}", session);
    pb::EffectsBatch batch{.shard_id = engine_->shard(), .created_at_us = 1};
    graph::CanonicalEpisode turn = graph::canonicalize(
        {.group_id = group, .session_id = name, .content = std::move(text)},
        graph::session_uuid_from_id(group, name), seq, 1'700'000'000'000'000, {});
    batch.effects.push_back(pb::Effect::append_session_message(std::move(turn.append)));
    batch.effects.push_back(pb::Effect::put_enrichment(std::move(turn.enrichment)));
    last_ = turn.episode_uuid;
    must(engine_->commit(exec::CommitMode::kBackground, batch));
  }

  // The milliseconds to add a turn that is not enriched. Adds turns while `goes_on` returns true.
  double cost_of_adding(FunctionRef<bool()> goes_on) {
    uint64_t turns = 0;
    const auto start = steady_clock::now();
    for (; goes_on(); ++turns) {
      must(engine_->commit(exec::CommitMode::kForeground, [&](exec::Batch& batch) -> Result<> {
        graph::CanonicalEpisode turn = graph::canonicalize(
            {.group_id = "client", .content = "hello", .enrich_mode = pb::EnrichMode::kDisabled},
            {}, added_++, 1, {});
        batch.add(pb::Effect::append_session_message(std::move(turn.append)));
        batch.add(pb::Effect::put_enrichment(std::move(turn.enrichment)));
        return {};
      }));
    }
    return seconds_since(start) * 1000 / static_cast<double>(turns);
  }

  // Stores a hundred turns in the state that enrichment leaves behind.
  void remember(uint64_t first_seq) {
    constexpr uint64_t kTurns = 100;
    const uint32_t id = engine_->shard();
    const Uuid16 ada = *must(graph::get_unique_entity(engine_->store(), id, "g", "ada"));
    const Uuid16 session = graph::session_uuid_from_id("g", "s0");
    rivize::Txn txn = engine_->store().begin();
    exec::Batch turns(engine_->at(txn));
    exec::GraphChanges changes(turns, "g", graph::AclTag::group_for("g").to_bytes());
    for (uint64_t seq = first_seq; seq < first_seq + kTurns; ++seq) {
      graph::CanonicalEpisode turn = graph::canonicalize(
          {.group_id = "g", .session_id = "s0", .content = text_of(seq)}, session, seq, 1, {});
      const Uuid16 episode = turn.episode_uuid;
      turn.enrichment.checkpoint->state = pb::EnrichState::kEnriched;
      turns.add(pb::Effect::append_session_message(std::move(turn.append)));
      turns.add(pb::Effect::put_enrichment(std::move(turn.enrichment)));
      pb::NodeRecord node = changes.new_node(episode, graph::labels::kEpisodic);
      node.attributes["content"] = pb::PValue::string_value(text_of(seq));
      must(changes.put(std::move(node)));
      must(changes.put_link("kelbrant.enrich.mentions.v1", graph::etypes::kMentions, episode, ada));
      for (const char* other : {"Bob", "Carl"}) {
        const std::string name = fmt::format("{}{}", other, seq);
        const Uuid16 entity = enrich::derived_uuid(episode, "entity:" + to_lower(name));
        pb::NodeRecord person = changes.new_node(entity, graph::labels::kEntity);
        person.name = name;
        person.summary = "Somebody";
        must(changes.put(std::move(person)));
        changes.claim_name(to_lower(name), entity);
        must(changes.put_link("kelbrant.enrich.mentions.v1", graph::etypes::kMentions, episode,
                              entity));
        const Uuid16 uuid = enrich::derived_uuid(episode, "fact:" + name);
        pb::EdgeRecord fact = changes.new_edge(uuid, graph::etypes::kRelatesTo, ada, entity);
        fact.name = "MET";
        fact.fact = "Met " + name;
        fact.episodes = {episode.to_bytes()};
        const auto vectors = must(model_->embed({name, fact.fact}, {}));
        must(changes.put(std::move(fact)));
        must(changes.put_vector(graph::kNameVectors, entity, vectors[0]));
        must(changes.put_vector(graph::kFactVectors, uuid, vectors[1]));
      }
    }
    std::move(changes).finish();
    must(engine_->commit(exec::CommitMode::kBackground, turns));
  }

  static std::string text_of(uint64_t seq) {
    return fmt::format("Ada met Bob{0} and Carl{0}", seq);
  }

  void enrich_all() {
    while (must(pool_->poll_once()) > 0) {
    }
    const auto last = must(graph::get_enrichment(engine_->store(), engine_->shard(), last_));
    for (const enrich::MemoryOp& op : ops_->snapshot()) fatal("a turn has failed: " + op.error);
    INVARIANT(last->state == pb::EnrichState::kEnriched, "every turn can be enriched");
  }

  exec::Engine& engine() { return *engine_; }
  const ScriptedModel& model() const { return *model_; }

 private:
  const std::shared_ptr<exec::Engine> engine_;
  const std::shared_ptr<ScriptedModel> model_;
  const std::shared_ptr<enrich::MemoryOpRegistry> ops_ =
      std::make_shared<enrich::MemoryOpRegistry>();
  std::unique_ptr<enrich::EnrichmentPool> pool_;
  Uuid16 last_;
  uint64_t added_ = 0;
};

void run_sessions(const std::string& dir, milliseconds delay) {
  constexpr uint64_t kSessions = 1'000;
  Shard shard(dir, delay);
  for (uint64_t i = 0; i < kSessions; ++i) {
    shard.add(fmt::format("g{}", i % 50), i, 0, fmt::format("Ada{0} met Bob{0} and Carl{0}", i));
  }
  // A client goes on adding turns, one after another.
  const double alone = shard.cost_of_adding([calls = 0]() mutable { return ++calls <= 200; });
  std::atomic<bool> is_done = false;
  double meanwhile = 0;
  Thread client("bench-client",
                [&] { meanwhile = shard.cost_of_adding([&] { return !is_done; }); });
  const auto start = steady_clock::now();
  shard.enrich_all();
  const double rate = kSessions / seconds_since(start);
  is_done = true;
  client.join();
  fmt::print(
      "{:8.0f} episodes/s {:6.1f} calls/episode; adding a turn takes {:.2f} ms, {:.2f} alone\n",
      rate, static_cast<double>(shard.model().calls()) / kSessions, meanwhile, alone);
}

void run_grown(const std::string& dir) {
  constexpr uint64_t kTurns = 100;
  Shard shard(dir, milliseconds(0));
  uint64_t seq = 0;
  const auto cost_of_a_turn = [&] {
    const auto start = steady_clock::now();
    for (uint64_t i = 0; i < kTurns; ++i, ++seq) {
      shard.add("g", 0, seq, Shard::text_of(seq));
      shard.enrich_all();
    }
    return seconds_since(start) * 1000 / kTurns;
  };
  cost_of_a_turn();
  const double small = cost_of_a_turn();
  for (; seq < 10'000; seq += 100) shard.remember(seq);
  const double large = cost_of_a_turn();
  fmt::print("{:8.2f} ms after 100 turns, {:.2f} ms after 10,000\n", small, large);
  if (large > 5 * small) all_musts_hold = false;
}

uint64_t heap_in_use() { return mallinfo2().uordblks + mallinfo2().hblkhd; }

void run_waiting(const std::string& dir) {
  constexpr uint64_t kSessions = 100;
  constexpr uint64_t kTurns = 1'000;
  const auto engine = must(exec::Engine::open(dir));
  for (uint64_t i = 0; i < kSessions; ++i) {
    const std::string name = fmt::format("s{}", i);
    const Uuid16 session = graph::session_uuid_from_id("g", name);
    pb::EffectsBatch batch{.shard_id = engine->shard(), .created_at_us = 1};
    for (uint64_t seq = 0; seq < kTurns; ++seq) {
      batch.effects.push_back(pb::Effect::put_enrichment(
          graph::canonicalize({.group_id = "g", .session_id = name, .content = Shard::text_of(seq)},
                              session, seq, 1, {})
              .enrichment));
    }
    must(engine->commit(exec::CommitMode::kBackground, batch));
  }
  const uint64_t before = heap_in_use();
  graph::PendingLanes lanes(engine->store(), engine->shard());
  const auto frontier = must(lanes.pending_frontier());
  const auto backlog = must(lanes.pending_backlog("", 64));
  const double mib = static_cast<double>(heap_in_use() - before) / (1 << 20);
  INVARIANT(frontier.size() == kSessions && backlog.size() == kSessions, "every session waits");
  fmt::print("{:8.1f} MiB\n", mib);
  if (mib > 100) all_musts_hold = false;
}

}  // namespace
}  // namespace kelbrant::bench

int main(int argc, char** argv) {
  using namespace kelbrant::bench;
  const int status = run_workloads(
      "enrich_bench",
      {{"sessions", [](const std::string& dir) { run_sessions(dir, milliseconds(0)); }},
       {"sessions-200", [](const std::string& dir) { run_sessions(dir, milliseconds(200)); }},
       {"grown", run_grown},
       {"waiting", run_waiting}},
      argc, argv);
  return status != 0 ? status : all_musts_hold ? 0 : 1;
}
