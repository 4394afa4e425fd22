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
      const uint64_t next = must(graph::next_session_seq(txn, store, kShard, session));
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
// Deep lanes put every first row and its checkpoint into a block of its own: more than the default
// cache holds.
constexpr uint64_t kCacheBytes = 1 << 30;

std::shared_ptr<Store> store_with_waiting(const std::string& dir, uint64_t episodes_per_session) {
  const auto store = open_store(dir, kCacheBytes);
  Random episodes(2);
  for (uint64_t seq = 0; seq < episodes_per_session; ++seq) {
    rivize::Txn txn = store->begin();
    Random sessions(1);
    for (uint64_t session = 0; session < kSessions; ++session) {
      const Uuid16 episode = random_uuid(episodes);
      const pb::EnrichCheckpoint checkpoint{
          .session_uuid = random_uuid(sessions).to_bytes(), .seq = seq, .group_id = "benchmark"};
      must(txn.put((*store)[Cf::kEnrichment], keys::enrichment_key(kShard, episode),
                   wire::encode(checkpoint)));
      must(graph::maintain_pending_in_txn(txn, *store, kShard, episode, checkpoint));
    }
    must(txn.commit());
  }
  must(store->settle());
  return store;
}

const Workload kFrontier("frontier", [](const std::string& dir) {
  const auto read_frontier = [](const Store& store) {
    const size_t lanes = must(graph::pending_frontier(store, kShard)).size();
    INVARIANT(lanes == kSessions, "every session has a lane");
  };
  const auto deep = store_with_waiting(dir + "/deep", 100);
  const auto shallow = store_with_waiting(dir + "/shallow", 1);
  const auto [deep_rate, shallow_rate] = best_of(
      10, [&] { return per_second(kSessions, [&] { read_frontier(*deep); }); },
      [&] { return per_second(kSessions, [&] { read_frontier(*shallow); }); });
  return Outcome{"lanes", deep_rate, "with 1 episode each", shallow_rate, 0.8};
});

}  // namespace
}  // namespace kelbrant::bench
