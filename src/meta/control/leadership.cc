#include "meta/control/leadership.h"

#include <algorithm>
#include <chrono>
#include <utility>
#include <vector>

#include "meta/control/cluster_rows.h"

namespace kelbrant::meta {
namespace {

constexpr std::chrono::milliseconds kWatchInterval{300};

// The new row for the shard; nothing if the stored one is up to date, or there is none.
std::optional<pb::ShardInfo> outdated_row(const Store& store, uint32_t shard, uint64_t leader,
                                          std::vector<uint64_t> voters) {
  Txn txn = store.begin();
  auto shards = read_shards(txn, store);
  if (!shards) return std::nullopt;
  const auto stored = std::ranges::find(*shards, shard, &pb::ShardInfo::shard_id);
  if (stored == shards->end()) return std::nullopt;
  pb::ShardInfo row = *stored;
  row.leader_hint = leader;
  std::ranges::sort(voters);
  row.members = std::move(voters);
  return row == *stored ? std::nullopt : std::optional(std::move(row));
}

}  // namespace

LeaderHint::LeaderHint(std::shared_ptr<const raft::ShardHost> host, std::shared_ptr<MetaGroup> meta,
                       uint32_t shard)
    : thread_(
          "kelbrant-dod-leader-hint-" + std::to_string(shard),
          [host = std::move(host), meta = std::move(meta), shard] {
            const auto group = host->get(shard);
            if (!group || !host->is_leader(shard)) return kWatchInterval;
            const auto conf = group->conf_state();
            if (!conf) return kWatchInterval;
            if (auto row = outdated_row(*meta->store, shard, host->node_id(), conf->voters)) {
              (void)meta->proposer->propose(pb::MetaCommand::upsert_shard({std::move(row)}));
            }
            return kWatchInterval;
          },
          "spawn dod owner leader-hint thread") {}

LeadershipRealizer::LeadershipRealizer(std::shared_ptr<const raft::ShardHost> host,
                                       std::shared_ptr<const Store> store)
    : host_(std::move(host)),
      store_(std::move(store)),
      thread_(
          "kelbrant-dod-leadership-realizer",
          [this] {
            realize();
            return kWatchInterval;
          },
          "spawn dod leadership realizer thread") {}

void LeadershipRealizer::realize() {
  Txn txn = store_->begin();
  const auto stored = read_leader_handoff(txn, *store_);
  if (!stored || !*stored) return;
  const pb::LeaderHandoff& handoff = **stored;
  if (handoff.nonce == realized_ || handoff.target_node == host_->node_id()) return;
  const auto group = host_->get(handoff.shard_id);
  if (!group || !group->is_leader()) return;
  const auto status = group->status();
  const auto conf = group->conf_state();
  if (!status || !conf || !can_take_over(*status, *conf, handoff.target_node)) return;
  (void)group->transfer_leader(handoff.target_node);
  realized_ = handoff.nonce;
}

bool can_take_over(const raft::Status& leader, const raft::ConfState& conf, uint64_t target) {
  const auto known = std::ranges::find(leader.progress, target, &raft::core::MemberProgress::id);
  return known != leader.progress.end() && known->answering && known->can_serve &&
         conf.is_voter(target);
}

}  // namespace kelbrant::meta
