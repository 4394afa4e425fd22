// Reads whose cost must not grow with the length of a session: its next sequence number, and its
// first episode that waits for enrichment. All rows lie in tables.

#include "base/random.h"
#include "graph/queues/pending.h"
#include "graph/queues/sessions.h"
#include "workload.h"

namespace kelbrant::bench {
namespace {

using storage::Cf;
using storage::Store;
using storage::Uuid16;
namespace keys = storage::keys;

constexpr uint32_t kShard = 1;

std::shared_ptr<Store> store_with_turns(const std::string& dir, const Uuid16& session,
                                        uint64_t turns) {
  const auto store = open_store(dir);
  const Bytes turn = wire::encode(pb::SessionMessage{.content = Bytes(200, 'x')});
  for (uint64_t seq = 0; seq < turns; ++seq) {
    rivize::Txn txn = store->begin();
    must(txn.put((*store)[Cf::kSessionBuffer], keys::session_msg_key(kShard, session, seq), turn));
    must(txn.commit());
  }
  must(store->settle());
  return store;
}

const Workload kSessionTail("session-tail", [](const std::string& dir) {
  constexpr uint64_t kReads = 100'000;
  Random random(1);
  const Uuid16 session = random_uuid(random);
  const auto read_tails = [&](const Store& store, uint64_t turns) {
    for (uint64_t read = 0; read < kReads; ++read) {
      rivize::Txn txn = store.begin();
      const uint64_t next = must(graph::next_session_seq({txn, store, kShard}, session));
      INVARIANT(next == turns, "the next turn follows the last");
    }
  };
  const auto long_session = store_with_turns(dir + "/long", session, 100'000);
  const auto short_session = store_with_turns(dir + "/short", session, 10);
  const auto [long_rate, short_rate] = best_of(
      10, [&] { return per_second(kReads, [&] { read_tails(*long_session, 100'000); }); },
      [&] { return per_second(kReads, [&] { read_tails(*short_session, 10); }); });
  return Outcome{"reads", long_rate, "with 10 turns", short_rate, 0.8};
});

constexpr uint64_t kSessions = 10'000;

Result<> put_checkpoint(rivize::Txn& txn, const Store& store, const Uuid16& episode,
                        const pb::EnrichCheckpoint& checkpoint) {
  TRY(txn.put(store[Cf::kEnrichment], keys::enrichment_key(kShard, episode),
              wire::encode(checkpoint)));
  return graph::maintain_pending_in_txn({txn, store, kShard}, episode, checkpoint);
}

std::shared_ptr<Store> store_with_waiting(const std::string& dir, uint64_t episodes_per_session) {
  const auto store = open_store(dir);
  Random episodes(2);
  for (uint64_t seq = 0; seq < episodes_per_session; ++seq) {
    rivize::Txn txn = store->begin();
    Random sessions(1);
    for (uint64_t session = 0; session < kSessions; ++session) {
      must(put_checkpoint(
          txn, *store, random_uuid(episodes),
          {.session_uuid = random_uuid(sessions).to_bytes(), .seq = seq, .group_id = "benchmark"}));
    }
    must(txn.commit());
  }
  must(store->settle());
  return store;
}

// Lanes a second that a scheduler polls. After each call, some sessions finish an episode and add a
// new one.
double poll_frontier(const Store& store, graph::PendingLanes& lanes, uint64_t depth,
                     Random& random) {
  constexpr int kCalls = 20;
  constexpr int kFinishedPerCall = 20;
  double seconds = 0;
  for (int call = 0; call < kCalls; ++call) {
    std::vector<graph::PendingFrontier> frontier;
    seconds += 1 / per_second(1, [&] { frontier = must(lanes.pending_frontier()); });
    INVARIANT(frontier.size() == kSessions, "every session has a lane");

    rivize::Txn txn = store.begin();
    for (int finished = 0; finished < kFinishedPerCall; ++finished) {
      const graph::PendingFrontier& first = frontier[random.below(kSessions)];
      pb::EnrichCheckpoint checkpoint = first.checkpoint;
      checkpoint.state = pb::EnrichState::kEnriched;
      must(put_checkpoint(txn, store, first.episode, checkpoint));
      checkpoint = first.checkpoint;
      checkpoint.seq += depth;
      must(put_checkpoint(txn, store, random_uuid(random), checkpoint));
    }
    must(txn.commit());
  }
  return kCalls * kSessions / seconds;
}

constexpr uint64_t kDeep = 100;

const Workload kFrontier("frontier", [](const std::string& dir) {
  const auto deep = store_with_waiting(dir + "/deep", kDeep);
  const auto shallow = store_with_waiting(dir + "/shallow", 1);
  graph::PendingLanes deep_lanes(*deep, kShard);
  graph::PendingLanes shallow_lanes(*shallow, kShard);
  Random random(3);
  const auto [deep_rate, shallow_rate] = best_of(
      10, [&] { return poll_frontier(*deep, deep_lanes, kDeep, random); },
      [&] { return poll_frontier(*shallow, shallow_lanes, 1, random); });
  return Outcome{"lanes", deep_rate, "with 1 episode each", shallow_rate, 0.8};
});

// A scheduler's first call, and the one after a flush, read every lane. In deep ones each first row
// and each checkpoint lies in a block of its own, which is more than the cache holds.
const Workload kFirstFrontier("frontier-1st", [](const std::string& dir) {
  const auto read_afresh = [](const Store& store) {
    return per_second(kSessions,
                      [&] { must(graph::PendingLanes(store, kShard).pending_frontier()); });
  };
  const auto deep = store_with_waiting(dir + "/deep", kDeep);
  const auto shallow = store_with_waiting(dir + "/shallow", 1);
  const auto [deep_rate, shallow_rate] =
      best_of(10, [&] { return read_afresh(*deep); }, [&] { return read_afresh(*shallow); });
  return Outcome{"lanes", deep_rate, "with 1 episode each", shallow_rate};
});

}  // namespace
}  // namespace kelbrant::bench
