// The methods that clients call. A group of related ones has a file NAME_methods.cc with a function
// of that name, which adds them to the port's routes. No list names these files, so a new group
// is one new file:
//
//   void goal_methods(const Collaborators& node, edge::Routes& routes) {
//     const auto goals = std::make_shared<Goals>(node.coordinator);
//     routes.add(pb::MemoryService::kListGoals, [goals](edge::Call& call, auto request) { ... });
//   }

#pragma once

#include <memory>
#include <optional>
#include <string>

#include "edge/routes.h"

namespace kelbrant {
class DebugSink;

namespace authz {
class AuditSink;
class DelegationStore;
class Ed25519SigningKey;
class KDocSealer;
}  // namespace authz
namespace cluster {
class Coordinator;
class GroupProposer;
}  // namespace cluster
namespace dream {
struct SearchLearning;
class StatsBuffer;
class TriggerEvaluator;
}  // namespace dream
namespace edge {
class Gate;
class RpcMetrics;
}  // namespace edge
namespace enrich {
class MemoryOpRegistry;
class ReviewerRegistry;
}  // namespace enrich
namespace exec::search {
class SearchInference;
}
namespace inference {
class ModelWeights;
class PromptRegistry;
class SharedRoleRegistry;
}  // namespace inference
namespace logs {
class DebugLog;
}
namespace meta {
struct MetaGroup;
class RoutingCache;
}  // namespace meta
namespace pack {
class HttpsFetcher;
class PackForker;
class PackInstaller;
class PackMountManager;
class PackRemover;
class ReadyMounts;
}  // namespace pack
namespace raft {
class ShardHost;
}
namespace settings {
class Resolver;
}
namespace storage {
class MemOpStore;
}
}  // namespace kelbrant

namespace kelbrant::service {

class ClusterPrompts;
class LivenessCell;
class ModelConfig;
class MountedPacks;
class PackService;
class PackUpdates;
class SubscriptionCustody;

// The default for a part that is not set. It knows no cluster and no models; `DebugSink` drops all.
template <typename T>
std::shared_ptr<T> plain();

// The parts of a node that its methods use.
struct Collaborators {
  // Every node has these. A test may leave out what its calls do not need.
  std::shared_ptr<cluster::Coordinator> coordinator;
  std::shared_ptr<meta::RoutingCache> routing;
  std::shared_ptr<inference::PromptRegistry> prompts;
  std::shared_ptr<ClusterPrompts> cluster_prompts;
  std::shared_ptr<exec::search::SearchInference> inference;
  std::shared_ptr<inference::ModelWeights> model_weights;
  std::shared_ptr<const authz::KDocSealer> document_sealer;
  std::shared_ptr<const PackService> packs;

  // Never null.
  std::shared_ptr<const ModelConfig> model_config = plain<const ModelConfig>();
  std::shared_ptr<inference::SharedRoleRegistry> roles = plain<inference::SharedRoleRegistry>();
  std::shared_ptr<settings::Resolver> settings = plain<settings::Resolver>();
  std::shared_ptr<DebugSink> debug_sink = plain<DebugSink>();
  std::shared_ptr<authz::AuditSink> audit = plain<authz::AuditSink>();
  std::shared_ptr<edge::RpcMetrics> rpc_metrics = plain<edge::RpcMetrics>();
  std::shared_ptr<enrich::MemoryOpRegistry> memory_ops = plain<enrich::MemoryOpRegistry>();
  std::shared_ptr<enrich::ReviewerRegistry> reviewers = plain<enrich::ReviewerRegistry>();
  std::shared_ptr<dream::TriggerEvaluator> triggers = plain<dream::TriggerEvaluator>();
  std::shared_ptr<const pack::HttpsFetcher> pack_fetcher = plain<const pack::HttpsFetcher>();

  // Null without a cluster.
  std::shared_ptr<raft::ShardHost> host;
  std::shared_ptr<meta::MetaGroup> meta;
  std::shared_ptr<cluster::GroupProposer> group_proposer;
  std::shared_ptr<logs::DebugLog> debug_log;             // the `debug_sink`, for those who read it
  std::shared_ptr<storage::MemOpStore> memory_op_store;  // null also if it cannot be opened
  std::shared_ptr<SubscriptionCustody> subscriptions;
  std::shared_ptr<const LivenessCell> embedder_liveness;
  std::shared_ptr<dream::StatsBuffer> stats;
  std::shared_ptr<dream::SearchLearning> learning;
  std::shared_ptr<const authz::DelegationStore> delegations;
  std::shared_ptr<const MountedPacks> mounted_packs;
  std::shared_ptr<const pack::ReadyMounts> ready_mounts;
  std::shared_ptr<const pack::PackMountManager> pack_mounts;
  std::shared_ptr<pack::PackInstaller> pack_installer;
  std::shared_ptr<const pack::PackRemover> pack_remover;
  std::shared_ptr<const pack::PackForker> pack_forker;
  std::shared_ptr<PackUpdates> pack_updates;

  // Null unless the node's flags ask for them.
  std::shared_ptr<const authz::Ed25519SigningKey> custodian_key;
  std::shared_ptr<const edge::Gate> gate;  // null: everybody may do everything

  std::optional<std::string> why_alone;  // why no other node can join this one
};

// Adds all groups of methods. The collaborators live as long as the routes:
//
//   edge::Routes routes;
//   service::add_methods({.coordinator = coordinator, .settings = settings}, routes);
void add_methods(const Collaborators& node, edge::Routes& routes);

}  // namespace kelbrant::service
