// Routes requests: finds the engine of the shard that serves a request, mostly by its group, whose
// records all lie on one shard. Handlers call it first, and return its error to the client: that
// names the leader to ask instead, or says that the client's routing table is out of date.
//
// A node without a cluster has one engine, which serves everything.

#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/bytes.h"
#include "base/result.h"
#include "raft/types.h"
#include "wire/status.h"

namespace kelbrant::exec {
class Engine;
}
namespace kelbrant::meta {
class Routing;
class RoutingCache;
}  // namespace kelbrant::meta
namespace kelbrant::raft {
class GroupLeadership;
struct GroupStatus;
}  // namespace kelbrant::raft

namespace kelbrant::cluster {

enum class Access : bool { kRead, kWrite };

// How many Cypher requests a node has received for one of its shards since it started.
struct RequestCounts {
  uint64_t reads = 0;
  uint64_t writes = 0;
};

// Shared by all handlers and workers. Each call uses one version of the routing table throughout.
class Coordinator {
 public:
  explicit Coordinator(std::shared_ptr<exec::Engine> engine);

  // For a node of a cluster, with the engines of the shards that it hosts; at least one.
  Coordinator(std::shared_ptr<const meta::RoutingCache> routing,
              std::shared_ptr<const raft::GroupLeadership> leadership,
              std::vector<std::shared_ptr<exec::Engine>> engines);

  template <typename T>
  using Result = kelbrant::Result<T, wire::Status>;
  using Route = Result<std::shared_ptr<exec::Engine>>;

  // The engine of the shard that owns a group, if this node leads that shard. `client_epoch` is the
  // epoch of the routing table by which the client has chosen this node; 0 if it did not say.
  Route route(std::string_view group_id, Access access, uint64_t client_epoch = 0) const;

  // The same for a document or a possession proof.
  Route route_content(ByteView content_id, uint64_t client_epoch = 0) const;

  // The same for a shard that the request names.
  Route route_exact_shard(uint32_t shard) const;

  // Where a request runs: on one shard, or on several, whose answers are merged. Several shards are
  // read from this node's replicas, even if other nodes lead them.
  struct Plan {
    std::vector<std::shared_ptr<exec::Engine>> shards;  // at least one
    bool is_global = false;
  };

  // A script that reads and names no group runs on all shards (cypher_fanout.h). Counts the
  // request.
  Result<Plan> plan_cypher(std::string_view group_id, Access access, uint64_t client_epoch) const;

  // A single group is searched on its own shard; several, or none, on all (search_fanout.h).
  // Mounted packs are searched together with the groups, on the shards given.
  Result<Plan> plan_search(std::span<const std::string> group_ids,
                           std::span<const uint32_t> pack_shards = {}) const;

  // The shard of a stored document, by the routing table of this epoch. Edges to it record both.
  struct ContentPlace {
    uint32_t shard = 0;
    uint64_t routing_epoch = 0;
  };
  ContentPlace place_of_content(ByteView content_id) const;

  // Nothing if no leader is known.
  std::optional<raft::NodeId> leader_of(uint32_t shard) const;

  // Null if this node has no replica of the shard, or is not a member of its group, so that its
  // replica gets no writes.
  std::shared_ptr<exec::Engine> replica_of(uint32_t shard) const;

  // The engines of this node, in the order of their shards. Each has its own workers.
  const std::vector<std::shared_ptr<exec::Engine>>& owner_shard_engines() const { return engines_; }

  RequestCounts request_counts(uint32_t shard) const;

  // The Raft groups that this node hosts, in the order of their ids; none without a cluster.
  std::vector<raft::GroupStatus> raft_group_views() const;

 private:
  struct alignas(64) Counters {  // a cache line for each shard
    std::atomic<uint64_t> reads = 0;
    std::atomic<uint64_t> writes = 0;
  };

  std::optional<size_t> find(uint32_t shard) const;
  void count(uint32_t shard, Access access) const;
  Route serving(const meta::Routing& routing, uint32_t shard) const;
  Route route_owner(const meta::Routing& routing, std::string_view group_id, Access access,
                    uint64_t client_epoch) const;
  Route replica(const meta::Routing& routing, uint32_t shard) const;
  Result<Plan> all_shards(const meta::Routing& routing) const;
  Error not_leader(const meta::Routing& routing, uint32_t shard) const;
  std::optional<raft::NodeId> find_leader(const meta::Routing& routing, uint32_t shard) const;

  const std::vector<std::shared_ptr<exec::Engine>> engines_;
  const std::unique_ptr<Counters[]> counters_;  // of each engine

  // Null without a cluster.
  const std::shared_ptr<const meta::RoutingCache> routing_;
  const std::shared_ptr<const raft::GroupLeadership> leadership_;
};

// "routing epoch stale; …", with `RoutingStale` as its details.
wire::Status routing_stale_status(uint64_t current_epoch);

}  // namespace kelbrant::cluster
