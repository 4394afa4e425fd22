// The cluster as a node sees it, and what the node is working on. Consoles poll these methods, so
// they answer from memory, or with few reads.

#include <algorithm>
#include <functional>
#include <iterator>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "base/clock.h"
#include "edge/metrics.h"
#include "enrich/memory_ops.h"
#include "enrich/scheduling/queue_view.h"
#include "index/vector/registry.h"
#include "inference/role_registry.h"
#include "meta/llm_config.h"
#include "meta/meta_group.h"
#include "meta/routing.h"
#include "raft/net/shard_host.h"
#include "service/group_call.h"
#include "service/methods.h"
#include "storage/logs/mem_op_store.h"
#include "storage/snapshot/snapshot.h"
#include "wire/pb/admin_inspect.h"

namespace kelbrant::service {
namespace {

using enrich::MemoryOp;
using pb::AdminInspectService;

pb::MemoryOpInfo memory_op_info(MemoryOp op, int64_t now_us) {
  return {.op_id = op.op_id.to_bytes(),
          .kind = op.kind,
          .group_id = std::move(op.group_id),
          .shard_id = op.shard_id,
          .state = op.state,
          .state_label = enrich::state_label(op.state),
          .attempt = op.attempt,
          .created_us = op.created_us,
          .updated_us = op.updated_us,
          .age_us = op.created_us == 0 ? 0 : now_us - op.created_us,
          .blocked_on = std::move(op.blocked_on),
          .error = std::move(op.error)};
}

pb::MethodLatency method_latency(edge::MethodStat method) {
  return {.method = std::move(method.method),
          .count = method.count,
          .qps = method.qps,
          .p50_ms = method.p50_ms,
          .p95_ms = method.p95_ms,
          .p99_ms = method.p99_ms,
          .mean_ms = method.mean_ms};
}

// Drops what the request does not ask for. Shard 0 stands for all.
template <typename Request, typename Row>
std::vector<Row> of_shard(const Request& request, std::vector<Row> rows) {
  if (!request.all_shards && request.shard_id != 0) {
    std::erase_if(rows, [&](const Row& row) { return row.shard_id != request.shard_id; });
  }
  return rows;
}

class NodeInspection {
 public:
  explicit NodeInspection(const Collaborators& node)
      : coordinator_(node.coordinator),
        routing_(node.routing),
        host_(node.host),
        meta_(node.meta),
        metrics_(node.rpc_metrics),
        operations_(node.memory_ops),
        roles_(node.roles),
        traces_(node.memory_op_store) {}

  edge::Result<pb::ClusterStatus> cluster_status(const edge::Call&,
                                                 const pb::GetClusterStatusRequest&) const {
    const auto routing = routing_->current();
    const pb::RoutingTable& table = routing->table();
    pb::ClusterStatus status{.routing_epoch = table.epoch};
    for (const pb::NodeInfo& node : table.nodes) {
      status.nodes.push_back(
          {.node_id = node.node_id, .addr = node.addr, .status = node.status, .build = node.build});
      for (const pb::ShardInfo& shard : table.shards) {
        if (shard.leader_hint != node.node_id) continue;
        status.nodes.back().leads_shards.push_back(shard.shard_id);
      }
    }
    if (const auto group = group_status(meta::kMetaShard)) {
      status.shards.push_back({.leader_node = group->leader_id.value_or(0)});
      add_replica(*group, status.shards.back());
    }
    for (const pb::ShardInfo& shard : table.shards) {
      status.shards.push_back({.shard_id = shard.shard_id,
                               .kind = shard.kind,
                               .leader_node = shard.leader_hint,
                               .installing = is_installing(shard.shard_id),
                               .members = shard.members});
      const auto group = group_status(shard.shard_id);
      if (!group) continue;
      add_replica(*group, status.shards.back());
      status.shards.back().apply_lag = host_->apply_lag(shard.shard_id);
    }
    return status;
  }

  edge::Result<pb::RoutingTable> routing_table(const edge::Call&,
                                               const pb::GetRoutingTableRequest&) const {
    return routing_->current()->table();
  }

  edge::Result<pb::PerformanceMetrics> performance(const edge::Call&,
                                                   const pb::GetPerformanceMetricsRequest&) const {
    edge::RpcMetricsSnapshot calls = metrics_->snapshot();
    pb::PerformanceMetrics performance{.uptime_secs = calls.uptime_secs,
                                       .total_requests = calls.total_requests,
                                       .qps = calls.qps,
                                       .storage = pb::StorageSize()};
    for (edge::MethodStat& method : calls.methods) {
      performance.methods.push_back(method_latency(std::move(method)));
    }
    pb::StorageSize& storage = *performance.storage;
    std::map<uint32_t, pb::IndexSize> indexes;
    for (const auto& engine : coordinator_->owner_shard_engines()) {
      if (host_) {
        performance.apply_lag = std::max(performance.apply_lag, host_->apply_lag(engine->shard()));
      }
      for (const index::HnswIndexSize& size : engine->vector_indexes().index_sizes()) {
        pb::IndexSize& sum = indexes[size.vkind];
        sum.vkind = size.vkind;
        sum.node_count += size.node_count;
        sum.live_count += size.live_count;
      }
      const rivize::DbStats store = engine->store().db_stats();
      storage.total_bytes += store.bytes;
      storage.total_sstables += store.tables;
      storage.num_column_families =
          std::max(storage.num_column_families, static_cast<uint32_t>(store.column_families));
    }
    for (const auto& [kind, size] : indexes) performance.index_sizes.push_back(size);
    return performance;
  }

  edge::Result<pb::MemoryOpsSnapshot> memory_operations(
      const edge::Call&, const pb::GetMemoryOpsRequest& request) const {
    const int64_t now_us = Clock::system().now_us();
    pb::MemoryOpsSnapshot reply{.now_us = now_us};
    const auto is_asked_for = [&](const MemoryOp& op) {
      return (request.group_id.empty() || op.group_id == request.group_id) &&
             (request.kind == pb::MemoryOpKind::kUnspecified || op.kind == request.kind) &&
             (!request.only_blocked || op.blocked_on.kind != pb::MemoryOpBlockedKind::kNone);
    };
    constexpr size_t kMostAtWork = 1000;
    std::vector<MemoryOp> operations = operations_->snapshot(is_asked_for, kMostAtWork);
    for (const auto& engine : coordinator_->owner_shard_engines()) {
      constexpr size_t kMostWaiting = 100;
      if (!engine->status().is_leader()) continue;
      auto waiting = enrich::first_in_queue(*engine, *operations_, request.group_id, kMostWaiting);
      if (waiting) {
        std::ranges::move(*waiting, std::back_inserter(operations));
      } else {
        // The work under way can be shown all the same.
        operations.push_back({.kind = pb::MemoryOpKind::kEnrich,
                              .group_id = request.group_id,
                              .shard_id = engine->shard(),
                              .blocked_on = enrich::blocked_on_queue("turns that cannot be listed"),
                              .error = waiting.error().message()});
      }
    }
    for (MemoryOp& op : operations) {
      if (is_asked_for(op)) reply.ops.push_back(memory_op_info(std::move(op), now_us));
    }
    const auto oldest = operations_->oldest_by_state();
    for (const auto& [state, count] : operations_->counts_by_state()) {
      pb::MemoryOpStateCount row{
          .state = state, .state_label = enrich::state_label(state), .count = count};
      // An operation may have moved on between the two reads.
      if (const auto first = oldest.find(state); first != oldest.end()) {
        row.oldest_op_id = first->second.first.to_bytes();
        row.oldest_age_us = now_us - first->second.second;
      }
      reply.state_counts.push_back(std::move(row));
    }
    return reply;
  }

  edge::Result<pb::MemoryOpTrace> memory_operation_trace(
      const edge::Call&, const pb::GetMemoryOpTraceRequest& request) const {
    const auto op_id = graph::Uuid16::from_bytes(request.op_id);
    if (!op_id) return fail(edge::invalid_argument("op_id must be 16 bytes"));
    pb::MemoryOpTrace trace;
    if (!traces_) return trace;
    for (const storage::MemOpRecord& record :
         TRY(in_context("memory-op trace read failed", traces_->trace(*op_id)))) {
      if (auto event = wire::decode<pb::MemoryOpEvent>(record.record)) {
        trace.events.push_back(std::move(*event));
      }
    }
    return trace;
  }

  edge::Result<pb::PipelineStatusList> pipelines(
      const edge::Call&, const pb::GetPipelineStatusRequest& request) const {
    const inference::RoleRegistry roles = roles_->snapshot();
    pb::PipelineStatusList status{.shards = of_shard(request, operations_->pipelines.all())};
    for (pb::PipelineStatusInfo& shard : status.shards) {
      for (pb::PipelineMemberBuild& member : shard.members) {
        const inference::InferenceProfile* profile = roles.find_profile(member.profile_id);
        auto outage = profile && member.ok ? profile->health->outage() : std::nullopt;
        if (!outage) continue;
        member.failing_since_us = outage->since_us;
        member.error = std::move(outage->error);
      }
    }
    return status;
  }

  edge::Result<pb::ConfigPropagationList> propagation(
      const edge::Call&, const pb::GetConfigPropagationRequest& request) const {
    return pb::ConfigPropagationList{.shards = of_shard(request, operations_->propagations.all()),
                                     .config_digest = config_digest()};
  }

 private:
  std::optional<raft::GroupStatus> group_status(uint32_t group) const {
    return host_ ? host_->group_status(group) : std::nullopt;
  }

  static void add_replica(const raft::GroupStatus& group, pb::ShardStatusInfo& shard) {
    shard.term = group.term;
    shard.last_applied = group.applied;
    shard.last_log = group.applied;  // what is behind it may yet be replaced
    shard.state = group.is_leader ? pb::RaftState::kLeader : pb::RaftState::kFollower;
    // Whoever is no member, or has stopped, does not follow the leader that it heard of last.
    if (group.is_member) shard.current_leader = group.leader_id;
  }

  bool is_installing(uint32_t shard) const {
    const auto& engines = coordinator_->owner_shard_engines();
    const auto engine = std::ranges::find(engines, shard, &exec::Engine::shard);
    if (engine == engines.end()) return false;
    rivize::Txn txn = (*engine)->store().begin();
    return storage::is_installing({txn, (*engine)->store(), shard}).value_or(false);
  }

  // Empty if it cannot be read.
  std::string config_digest() const {
    if (!meta_) return "";
    meta::Txn txn = meta_->store->begin();
    const auto digest = meta::read_llm_config_digest(txn, *meta_->store);
    return digest ? digest->value_or("") : "";
  }

  const std::shared_ptr<Coordinator> coordinator_;
  const std::shared_ptr<const meta::RoutingCache> routing_;
  const std::shared_ptr<const raft::ShardHost> host_;  // null without a cluster
  const std::shared_ptr<const meta::MetaGroup> meta_;  // likewise
  const std::shared_ptr<const edge::RpcMetrics> metrics_;
  const std::shared_ptr<const enrich::MemoryOpRegistry> operations_;
  const std::shared_ptr<const inference::SharedRoleRegistry> roles_;
  const std::shared_ptr<const storage::MemOpStore> traces_;  // may be null
};

}  // namespace

void node_inspection_methods(const Collaborators& node, edge::Routes& routes) {
  const auto inspection = std::make_shared<const NodeInspection>(node);
  const auto add = [&](auto method, auto inspect) {
    routes.add(method, std::bind_front(inspect, inspection));
  };
  add(AdminInspectService::kGetClusterStatus, &NodeInspection::cluster_status);
  add(AdminInspectService::kGetRoutingTable, &NodeInspection::routing_table);
  add(AdminInspectService::kGetPerformanceMetrics, &NodeInspection::performance);
  add(AdminInspectService::kGetMemoryOps, &NodeInspection::memory_operations);
  add(AdminInspectService::kGetMemoryOpTrace, &NodeInspection::memory_operation_trace);
  add(AdminInspectService::kGetPipelineStatus, &NodeInspection::pipelines);
  add(AdminInspectService::kGetConfigPropagation, &NodeInspection::propagation);
}

}  // namespace kelbrant::service
