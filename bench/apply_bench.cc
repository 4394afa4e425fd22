// apply_bench DIR [WORKLOAD...]
//
// What the state machine costs, in shard stores that it creates under DIR. A change to a busy node
// must cost what it costs on a quiet one, so those workloads compare the two: a line gives the cost
// of each, their ratio, and the largest ratio that is allowed (`must`) or wanted (`aim`).

#include <cstdio>
#include <ctime>
#include <string>
#include <utility>
#include <vector>

#include <fmt/core.h>

#include "graph/apply/batch.h"
#include "graph/builtins/names.h"
#include "storage/scan.h"
#include "store/workload.h"
#include "workloads.h"

namespace kelbrant::bench {
namespace {

using graph::AppliedMarker;
using storage::Uuid16;

constexpr uint32_t kShard = 1;
constexpr uint64_t kEffectsPerBatch = 1000;

class Shard {
 public:
  explicit Shard(const std::string& dir) : store_(open_store(dir)) {}

  const storage::Store& store() const { return *store_; }

  void apply(std::vector<pb::Effect> effects) {
    apply(pb::EffectsBatch{.shard_id = kShard, .effects = std::move(effects)});
  }
  void apply(const pb::EffectsBatch& batch) {
    const AppliedMarker marker = AppliedMarker::of_entry(++index_, 1);
    must(machine_.apply_committed(*store_, kShard, marker, batch));
  }

  void try_out(const pb::EffectsBatch& batch) { must(machine_.preflight(*store_, kShard, batch)); }

  // In batches of an ordinary size.
  void fill(uint64_t effects, FunctionRef<pb::Effect(uint64_t i)> effect) {
    for (uint64_t i = 0; i < effects;) {
      std::vector<pb::Effect> batch;
      for (; i < effects && batch.size() < kEffectsPerBatch; ++i) batch.push_back(effect(i));
      apply(std::move(batch));
    }
  }

  uint64_t rows() const {
    uint64_t rows = 0;
    rivize::Txn txn = store_->begin();
    for (const storage::Family& family : storage::kFamilies) {
      must(storage::scan(
          storage::key_iterator(txn, (*store_)[family.id], storage::keys::shard_prefix(kShard)),
          [&](ByteView, ByteView) { ++rows; }));
    }
    return rows;
  }

 private:
  const std::shared_ptr<storage::Store> store_;
  graph::StateMachine machine_;
  uint64_t index_ = 0;
};

// Of this thread.
double processor_seconds() {
  timespec time{};
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
  return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) / 1e9;
}

// Names and summaries of real text share most of their words.
std::string words(Random& random, int count) {
  static constexpr std::string_view kSyllables[] = {"ka", "lo", "mi", "ne", "ru",
                                                    "sa", "ti", "vo", "ba", "de"};
  std::string text;
  for (int i = 0; i < count; ++i) {
    if (i > 0) text += ' ';
    // Few words are frequent and many are rare.
    uint64_t word = random.below(random.below(5000) + 1);
    do {
      text += kSyllables[word % 10];
      word /= 10;
    } while (word > 0);
  }
  return text;
}

pb::Effect put_entity(const Uuid16& uuid, Random& random) {
  return pb::Effect::put_node({.uuid = uuid.to_bytes(),
                               .labels = {graph::labels::kEntity},
                               .name = words(random, 3),
                               .group_id = "group",
                               .acl_tag = storage::AclTag::group_for("group").to_bytes(),
                               .created_at_us = 1'700'000'000'000'000,
                               .summary = words(random, 20)});
}

pb::Effect put_fact(const Uuid16& uuid, const Uuid16& src, const Uuid16& dst) {
  return pb::Effect::put_edge({.edge_uuid = uuid.to_bytes(),
                               .etype = graph::etypes::kRelatesTo,
                               .src = src.to_bytes(),
                               .dst = dst.to_bytes(),
                               .name = "works with",
                               .fact = "They have worked together for years",
                               .group_id = "group",
                               .acl_tag = storage::AclTag::group_for("group").to_bytes(),
                               .t_created_us = 1'700'000'000'000'000});
}

// A node with `edges` edges, each to or from another neighbour.
class Hub {
 public:
  Hub(Shard& shard, Random& random, uint64_t edges) : shard_(shard), uuid_(random_uuid(random)) {
    shard_.apply({put_entity(uuid_, random)});
    for (uint64_t i = 0; i < edges; ++i) neighbours_.push_back(random_uuid(random));
    shard_.fill(edges, [&](uint64_t i) { return put_entity(neighbours_[i], random); });
    shard_.fill(edges, [&](uint64_t i) { return new_edge(random_uuid(random), i); });
  }

  pb::Effect new_edge(const Uuid16& uuid, uint64_t i) const {
    const Uuid16& neighbour = neighbours_[i % neighbours_.size()];
    return i % 2 == 0 ? put_fact(uuid, uuid_, neighbour) : put_fact(uuid, neighbour, uuid_);
  }

  // The time that a batch with one new edge takes. The edge is deleted again.
  double time_one_edge(Random& random) const {
    const Uuid16 edge = random_uuid(random);
    std::vector<pb::Effect> batch = {new_edge(edge, random.next())};
    const double time = seconds_of([&] { shard_.apply(std::move(batch)); });
    shard_.apply({pb::Effect::delete_edge({.edge_uuid = edge.to_bytes()})});
    return time;
  }

  double time_detach() const {
    std::vector<pb::Effect> batch = {
        pb::Effect::delete_node({.uuid = uuid_.to_bytes(), .detach = true})};
    return seconds_of([&] { shard_.apply(std::move(batch)); });
  }

 private:
  Shard& shard_;
  const Uuid16 uuid_;
  std::vector<Uuid16> neighbours_;
};

void print_growth(double small, double large, std::string_view sizes) {
  const double ratio = large / small;
  fmt::print("{:.1f} us, {:.1f} us: {:.2f} times ({}; must 4, aim 1.5){}\n", small * 1e6,
             large * 1e6, ratio, sizes, ratio > 4 ? "  MISSED" : "");
}

void edge(const std::string& dir) {
  Shard shard(dir);
  Random random(1);
  const Hub small(shard, random, 10);
  const Hub large(shard, random, 100'000);
  double time_at_small = 0;
  double time_at_large = 0;
  constexpr int kBatches = 3000;
  for (int i = 0; i < kBatches; ++i) {
    time_at_small += small.time_one_edge(random);
    time_at_large += large.time_one_edge(random);
  }
  print_growth(time_at_small / kBatches, time_at_large / kBatches, "10 and 100,000 edges");
}

void detach(const std::string& dir) {
  Shard shard(dir);
  Random random(1);
  constexpr int kSmallHubs = 20;
  std::vector<Hub> small;
  for (int i = 0; i < kSmallHubs; ++i) small.emplace_back(shard, random, 1000);
  const Hub large(shard, random, 20'000);
  double time_at_small = 0;
  for (const Hub& hub : small) time_at_small += hub.time_detach();
  print_growth(time_at_small / (kSmallHubs * 1000), large.time_detach() / 20'000,
               "per edge, with 1,000 and 20,000");
}

// What others wait for while a client merges two entities, or deletes one with all that is known of
// it.
void busy_entity(const std::string& dir) {
  constexpr uint64_t kFacts = 20'000;
  Shard shard(dir);
  Random random(1);
  const Uuid16 winner = random_uuid(random), loser = random_uuid(random);
  shard.apply({put_entity(winner, random), put_entity(loser, random)});
  std::vector<Uuid16> others;
  for (uint64_t i = 0; i < kFacts; ++i) others.push_back(random_uuid(random));
  shard.fill(kFacts, [&](uint64_t i) { return put_entity(others[i], random); });
  shard.fill(kFacts, [&](uint64_t i) { return put_fact(random_uuid(random), others[i], loser); });
  const auto time = [&](pb::Effect effect) {
    std::vector<pb::Effect> batch = {std::move(effect)};
    return 1000 * seconds_of([&] { shard.apply(std::move(batch)); });
  };
  const double merge = time(pb::Effect::merge_entities(
      {.group_id = "group", .winner_uuid = winner.to_bytes(), .loser_uuids = {loser.to_bytes()}}));
  const double deletion =
      time(pb::Effect::delete_node({.uuid = winner.to_bytes(), .detach = true}));
  fmt::print("with {} facts: merged in {:.0f} ms, deleted in {:.0f} ms\n", kFacts, merge, deletion);
}

// What a leader does twice for each turn: before the turn is proposed, and once it is committed.
void turn(const std::string& dir) {
  constexpr uint64_t kTurns = 20'000;
  Shard shard(dir);
  Random random(1);
  std::vector<pb::EffectsBatch> turns;
  for (uint64_t i = 0; i < kTurns; ++i) {
    const Bytes uuid = random_uuid(random).to_bytes(), session = random_uuid(random).to_bytes();
    pb::Effect node = put_entity(Uuid16::load(uuid.data()), random);
    node.op.put_node()->labels = {graph::labels::kEpisodic};
    node.op.put_node()->attributes = {{"content", pb::PValue::string_value(words(random, 30))}};
    turns.push_back(
        {.shard_id = kShard,
         .request_id = uuid,
         .effects = {std::move(node),
                     pb::Effect::put_enrichment(
                         {.episode_uuid = uuid,
                          .checkpoint = pb::EnrichCheckpoint{.session_uuid = session, .seq = i}}),
                     pb::Effect::append_session_message(
                         {.session_uuid = session, .seq = i, .message = pb::SessionMessage()})}});
  }
  const auto time = [&](auto run) {
    const double start = processor_seconds();
    for (const pb::EffectsBatch& batch : turns) run(batch);
    return (processor_seconds() - start) / kTurns * 1e6;
  };
  const double tried = time([&](const pb::EffectsBatch& batch) { shard.try_out(batch); });
  const double applied = time([&](const pb::EffectsBatch& batch) { shard.apply(batch); });
  fmt::print("a turn of 30 words: {:.1f} us to try it out, {:.1f} us to apply it\n", tried,
             applied);
}

// Counts the rows in the store, so a row that a batch writes twice counts once.
void nodes(const std::string& dir) {
  constexpr uint64_t kNodes = 200'000;
  constexpr uint64_t kPlainRows = 2'000'000;
  Random random(1);
  Shard shard(dir + "/shard");
  std::vector<pb::Effect> effects;
  for (uint64_t i = 0; i < kNodes; ++i) effects.push_back(put_entity(random_uuid(random), random));
  const double time =
      seconds_of([&] { shard.fill(kNodes, [&](uint64_t i) { return std::move(effects[i]); }); });
  const double rate = static_cast<double>(shard.rows()) / time;

  const auto plain = open_store(dir + "/plain");
  const Bytes value(100, 'v');
  const double plain_rate = per_second(kPlainRows, [&] {
    for (uint64_t done = 0; done < kPlainRows;) {
      rivize::Txn txn = plain->begin();
      for (uint64_t i = 0; i < 1000; ++i, ++done) {
        must(txn.put((*plain)[storage::Cf::kGNode],
                     storage::keys::node_key(kShard, random_uuid(random)), value));
      }
      must(txn.commit());
    }
  });
  fmt::print(
      "{:.0f} rows/s, {:.0f} nodes/s; the engine alone {:.0f} rows/s: {:.2f} of it (aim 0.33)\n",
      rate, kNodes / time, plain_rate, rate / plain_rate);
}

const Workloads kWorkloads = {{"edge", edge},
                              {"detach", detach},
                              {"busy-entity", busy_entity},
                              {"turn", turn},
                              {"nodes-1k", nodes}};

}  // namespace
}  // namespace kelbrant::bench

int main(int argc, char** argv) {
  using namespace kelbrant::bench;
  return run_workloads("apply_bench", kWorkloads, argc, argv);
}
