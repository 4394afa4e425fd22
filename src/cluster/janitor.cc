#include "cluster/janitor.h"

#include <utility>
#include <vector>

#include "base/log.h"
#include "graph/error.h"
#include "graph/types.h"
#include "storage/scan.h"
#include "wire/codec.h"
#include "wire/pb/records.h"

namespace kelbrant::cluster {
namespace {

using graph::Cf;
namespace keys = graph::keys;

constexpr int64_t kGraceUs = 3'600'000'000;

struct Replies {
  using Record = pb::DedupEntry;
  static constexpr Cf kFamily = Cf::kSDedup;

  // Replies to rows of an outbox never expire: a new leader may send a row again, however old it is
  // (outbox_delivery.h).
  static bool is_lasting(ByteView request_id) {
    return request_id.size() == 14 && request_id.starts_with("mo");
  }
  static pb::Effect removal(std::vector<Bytes> ids) {
    return pb::Effect::purge_dedup({.request_ids = std::move(ids)});
  }
};

struct Challenges {
  using Record = pb::Challenge;
  static constexpr Cf kFamily = Cf::kChallenges;
  static bool is_lasting(ByteView) { return false; }
  static pb::Effect removal(std::vector<Bytes> nonces) {
    return pb::Effect::purge_challenges({.nonces = std::move(nonces)});
  }
};

template <typename Rows>
Result<bool> is_over(ByteView id, ByteView row, int64_t now_us) {
  if (Rows::is_lasting(id)) return false;
  const auto record = TRY(wire::decode<typename Rows::Record>(row));
  return record.expires_at_us < now_us - kGraceUs;
}

}  // namespace

void Janitor::run_once() {
  const auto now = std::chrono::steady_clock::now();
  const uint64_t term = engine_->status().term();
  if (!engine_->status().is_leader()) return;
  if (swept_in_term_ == term && now < next_sweep_) return;
  const auto swept = sweep();
  if (swept) {
    swept_in_term_ = term;
    next_sweep_ = now + std::chrono::hours(1);
  } else if (swept.error().text != last_failure_) {
    log_line("janitor: shard {}: {}", engine_->shard(), swept.error().text);
  }
  last_failure_ = swept ? "" : swept.error().text;
}

raft::Outcome<> Janitor::sweep() {
  if (!engine_->status().is_leader()) return {};
  TRY(raft::in_context("remove old replies", sweep_rows<Replies>()));
  return raft::in_context("remove old challenges", sweep_rows<Challenges>());
}

template <typename Rows>
Result<> Janitor::sweep_rows() {
  using storage::Walk;
  const graph::Store& store = engine_->store();
  const graph::Key all = keys::shard_prefix(engine_->shard());
  const int64_t now_us = clock_.now_us();
  Bytes last = all.to_bytes();
  std::vector<Bytes> found;
  do {
    found.clear();
    rivize::Txn txn = store.begin();
    TRY(storage::scan_prefix_after(txn, store[Rows::kFamily], all, last,
                                   [&](ByteView key, ByteView row) -> Result<Walk> {
                                     const ByteView id = key.substr(keys::kShardSize);
                                     if (TRY(is_over<Rows>(id, row, now_us)))
                                       found.emplace_back(id);
                                     if (found.size() < kBatchSize) return Walk::kContinue;
                                     last = key;
                                     return Walk::kStop;
                                   }));
    if (found.empty()) return {};

    // Checks the rows again at the commit, since a request id may have been used again meanwhile.
    const auto build = [&](exec::Batch& batch) -> Result<> {
      std::vector<Bytes> ids;
      for (const Bytes& id : found) {
        const graph::Key key = graph::Key::of(batch.shard_id, ByteView(id));
        const auto row = TRY(batch.at.find(Rows::kFamily, key));
        if (row && TRY(is_over<Rows>(id, *row, now_us))) ids.push_back(id);
      }
      if (!ids.empty()) batch.add(Rows::removal(std::move(ids)));
      return {};
    };
    TRY(engine_->commit(exec::CommitMode::kBackground, build));
  } while (found.size() == kBatchSize);
  return {};
}

}  // namespace kelbrant::cluster
