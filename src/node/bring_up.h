// How a node comes up: one fixed order of steps, each filled by files of their own. No list names
// these files. A worker, a service's collaborator or any other piece joins a node by one new file
// src/node/steps/NAME_step.cc, with a function of that name:
//
//   StartResult<> start_reporters(Node& node) {
//     const auto proposer = node.handles.require<meta::MetaGroup>()->proposer;
//     for (const auto& engine : node.shards) node.keep<LoadReporter>(engine, proposer);
//     return {};
//   }
//
//   StepFile load_reporters_step() {
//     return {Step::kLoadReporters, Runs::kInClusters, start_reporters};
//   }
//
// steps/retrieval_tuning_step.cc is a whole one. A step may have several files, which run in the
// order of their names, or none. The port opens after the last step, with the methods of all
// services (service/methods.h) and behind the gate, if one was offered.

#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "edge/routes.h"
#include "edge/server.h"
#include "exec/engine.h"
#include "node/cluster_config.h"
#include "node/start_error.h"
#include "service/methods.h"
#include "settings/resolver.h"

namespace kelbrant::node {

// In the order in which they run. What a step takes, an earlier one has offered.
enum class Step : uint8_t {
  // The cluster's control loops.
  kLeadership,
  kMembership,
  kPlacement,
  // What the whole node shares.
  kNodeMetrics,
  kInternalRpcKeyring,
  kCatalogFreshness,
  kNodeRecord,
  kPromptRegistry,
  kPromptRefresh,
  kSettings,
  kRetrievalTuning,
  kDebugLog,
  kMemoryOperationLog,
  kTargetStores,
  // What services need besides. Their methods register themselves.
  kAdminService,  // the registries of roles and reviewers, too
  kAppliedModelConfiguration,
  kTriggerEvaluator,
  kSearchStatistics,
  kMemoryService,
  kSearchInference,
  kWarmUp,
  kDocumentKey,
  kPackService,
  kPackReconciler,
  // Workers for the node and for each of its shards.
  kStatisticsFlush,
  kDreamConsolidation,
  kDreamPools,
  kDreamSchedulers,
  kEnrichment,
  kTriggers,
  kOutboxDrainers,
  kLoadReporters,
  kAutobalancer,
  // The remaining services, with their own workers.
  kRpcMetrics,
  kInspectionService,
  kModelConfigurationHydrator,
  kReembedding,
  kDelegationService,
  // Offers the `const edge::Gate`. A cluster with a custodian's public key does not start without.
  kGate,
  kSettling,  // a cluster of one waits until it works
};

struct NodeConfig {
  ClusterConfig cluster;
  std::string data_dir;
  std::string listen;                    // once it is bound, with the port that was given out
  settings::Resolver::Flags flags = {};  // by which it was given all this
};

// A node on its way up, and then for as long as it runs.
struct Node {
  explicit Node(NodeConfig with) : config(std::move(with)) {}
  ~Node();
  Node(const Node&) = delete;
  Node& operator=(const Node&) = delete;

  // Makes something that works until the node stops, such as a thread. The last one stops first.
  template <typename Worker, typename... Args>
  Worker& keep(Args&&... args) {
    auto worker = std::make_shared<Worker>(std::forward<Args>(args)...);
    workers.push_back(worker);
    return *worker;
  }

  NodeConfig config;                         // in a cluster with TLS, its addresses say so
  std::shared_ptr<const raft::NodeTls> tls;  // null without TLS

  // What steps and services share: `handles.add(made)`, `handles.require<T>()`, or `find` where it
  // may be missing. From the start there are a `cluster::Coordinator` and, in a cluster, a
  // `raft::ShardHost`, a `meta::RoutingCache`, a `meta::MetaGroup` and a `meta::MetaHandle`. Unless
  // it is switched off or its address is busy, there is also the `ConsoleServer`.
  service::Collaborators handles;

  std::vector<std::shared_ptr<exec::Engine>> shards;  // in ascending order
  edge::Routes routes;                                // for methods of no service
  std::vector<std::shared_ptr<void>> workers;         // made by `keep`
};

// A cluster may have a single node. A bare one (`--minimal`) has no cluster at all.
enum class Runs : bool { kInClusters, kEverywhere };

struct StepFile {
  Step step;
  Runs runs;
  StartResult<> (*run)(Node& node);  // must not wait for other nodes, or for a leader
};

// Takes the port, runs the steps and serves. The node outlives its server.
StartResult<std::unique_ptr<edge::Server>> bring_up(Node& node);

}  // namespace kelbrant::node
