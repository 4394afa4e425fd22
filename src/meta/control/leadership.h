// What the leader of a shard does for the balance of the cluster: it tells the meta group that it
// leads, and hands over when it is asked to.

#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "base/threads/periodic_thread.h"
#include "meta/meta_group.h"
#include "raft/net/shard_host.h"

namespace kelbrant::meta {

// Every 300 ms, while this node leads the shard, sees to it that the shard's stored row says so,
// and which nodes vote.
class LeaderHint {
 public:
  LeaderHint(std::shared_ptr<const raft::ShardHost> host, std::shared_ptr<MetaGroup> meta,
             uint32_t shard);

 private:
  const PeriodicThread thread_;
};

// Carries out the stored handoff of a shard that this node leads, once.
class LeadershipRealizer {
 public:
  LeadershipRealizer(std::shared_ptr<const raft::ShardHost> host,
                     std::shared_ptr<const Store> store);

 private:
  void realize();

  const std::shared_ptr<const raft::ShardHost> host_;
  const std::shared_ptr<const Store> store_;
  std::optional<uint64_t> realized_;  // the nonce of the last one
  PeriodicThread thread_;
};

// Whether the target can lead. If not, an attempt would block all writes for an election timeout.
bool can_take_over(const raft::Status& leader, const raft::ConfState& conf, uint64_t target);

}  // namespace kelbrant::meta
