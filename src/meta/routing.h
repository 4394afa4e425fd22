// The routing table: which shard serves which slot, as the meta group last agreed. It is immutable
// and shared by all requests, so a request that keeps one sees a consistent state of the cluster.

#pragma once

#include <bitset>
#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "base/threads/mutex.h"
#include "meta/rows.h"

namespace kelbrant::meta {

class Routing {
 public:
  // Missing slots are without a shard.
  explicit Routing(pb::RoutingTable table);

  // For those who send it on, or need the nodes and shards.
  const pb::RoutingTable& table() const { return table_; }

  uint64_t epoch() const { return table_.epoch; }

  // Empty for a node that it does not know.
  std::string_view node_address(uint64_t node) const;

  // The shard where a group's memory lies. What was learned from a document is a group of its own,
  // named by the document's DID, and lies with the document. An installed pack is one named by its
  // CID.
  uint32_t shard_of(std::string_view group_id) const;

  // These take a slot below `kSlotCount`, and answer 0 for one without a shard.
  uint32_t owner_shard(uint32_t slot) const { return table_.owner_slots->shards[slot]; }
  uint32_t content_shard(uint32_t slot) const { return table_.content_slots->shards[slot]; }

  // The shards that own slots, in ascending order.
  const std::vector<uint32_t>& owner_shards() const { return owner_shards_; }

  // While its owner changes, a slot takes no writes.
  bool is_frozen(uint32_t slot) const { return frozen_[slot]; }

 private:
  pb::RoutingTable table_;
  std::vector<uint32_t> owner_shards_;
  std::bitset<kSlotCount> frozen_;
};

// Nothing until both slot maps are stored. Before that, slots would seem to have no owners.
Result<std::optional<pb::RoutingTable>> build_routing_table(Txn& txn, const Store& store);

// The node's current table, replaced by the meta group's state machine after each run of commands.
class RoutingCache {
 public:
  // The table until the first is published.
  explicit RoutingCache(pb::RoutingTable initial)
      : routing_(std::make_shared<const Routing>(std::move(initial))) {}

  // Call this once for each request: two calls may return different tables.
  std::shared_ptr<const Routing> current() const {
    ReadLock lock(mutex_);
    return routing_;
  }

  void publish(pb::RoutingTable table) {
    auto routing = std::make_shared<const Routing>(std::move(table));
    WriteLock lock(mutex_);
    routing_.swap(routing);
  }

 private:
  mutable SharedMutex mutex_;
  std::shared_ptr<const Routing> routing_ GUARDED_BY(mutex_);
};

}  // namespace kelbrant::meta
