#include "node/cluster_node.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <set>
#include <thread>

#include <fmt/ranges.h>
#include <sys/stat.h>

#include "base/files/file.h"
#include "base/log.h"
#include "base/text/text.h"
#include "cluster/coordinator.h"
#include "cluster/group_proposer.h"
#include "cluster/routing_cache_router.h"
#include "exec/replica/data_applier.h"
#include "graph/apply/batch.h"
#include "meta/initial_placement.h"
#include "meta/meta_applier.h"
#include "meta/meta_group.h"
#include "node/first_start.h"
#include "node/group_store.h"
#include "node/known_members.h"
#include "raft/net/shard_host.h"

namespace kelbrant::node {
namespace {

using raft::Failure;
using raft::in_context;
using raft::Outcome;

std::string opening_group(const std::string& data_dir) {
  return "opening the raft group in " + raft_dir(data_dir);
}
std::string opening(std::string_view path) { return fmt::format("opening the store: {}", path); }

Outcome<> check_identity(const ClusterConfig& cluster) {
  if (!cluster.node_id) return fail(Failure{"--node-id is required in cluster mode"});
  if (cluster.peers.empty()) {
    return fail(Failure{"--peers must list this cluster's members in cluster mode"});
  }
  if (std::ranges::find(cluster.peers, *cluster.node_id, &Peer::id) != cluster.peers.end()) {
    return {};
  }
  return fail(Failure{fmt::format("--node-id {} is not among --peers", *cluster.node_id)});
}

// Creates a directory that only its owner can read, for stores that hold the cluster's keys.
Outcome<> make_private_dir(const std::string& parent, std::string_view name) {
  TRY(in_context(opening(parent), FileSystem::real().create_dirs(parent)));
  const std::string dir = fmt::format("{}/{}", parent, name);
  if (::mkdir(dir.c_str(), 0700) == 0 || errno == EEXIST) return {};
  return in_context(opening(dir), IoResult<>(fail(IoError::from_errno(errno))));
}

// The peers that vote in the meta group. Members that are no peers are ignored.
Outcome<std::vector<raft::NodeId>> meta_voters(const ClusterConfig& cluster) {
  std::vector<raft::NodeId> voters;
  for (const Peer& peer : cluster.peers) {
    if (cluster.meta_members.empty() ||
        std::ranges::find(cluster.meta_members, peer.id) != cluster.meta_members.end()) {
      voters.push_back(peer.id);
    }
  }
  if (voters.empty()) return fail(Failure{"--meta-members names none of --peers"});
  std::ranges::sort(voters);
  return voters;
}

// The stored routing, or a first one. The flags only size a new cluster: once slots have owners,
// those are the shards.
Result<pb::RoutingTable> first_routing(const storage::Store& meta, const ClusterConfig& cluster,
                                       const KnownMembers& members) {
  rivize::Txn txn = meta.begin();
  if (auto stored = TRY(meta::build_routing_table(txn, meta))) return std::move(*stored);
  std::set<uint32_t> shards;
  if (const auto owners = TRY(meta::read_slot_map(txn, meta, pb::SlotNamespace::kOwner))) {
    shards = {owners->shards.begin(), owners->shards.end()};
  }
  shards.erase(meta::kMetaShard);
  if (shards.empty()) {
    for (uint32_t shard = 1; shard <= cluster.owner_shard_count(); ++shard) shards.insert(shard);
  }
  std::vector<pb::NodeInfo> nodes;
  for (const Peer& peer : cluster.peers) {
    nodes.push_back({.node_id = peer.id, .addr = peer.address, .status = pb::NodeStatus::kUp});
  }
  // The flags may be older than the cluster, and the store is lost.
  for (const Peer& peer : members.of(meta::kMetaShard)) {
    if (std::ranges::find(nodes, peer.id, &pb::NodeInfo::node_id) != nodes.end()) continue;
    nodes.push_back({.node_id = peer.id, .addr = peer.address, .status = pb::NodeStatus::kUp});
  }
  return meta::seed_multishard_routing_table(std::move(nodes),
                                             std::vector(shards.begin(), shards.end()));
}

// Waits until all that is known to be committed is applied.
void follow_log(const raft::RaftNode& group) {
  const raft::SharedStatus& status = group.shared_status();
  while (status.applied() < status.committed() && !status.has_stopped()) {
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
}

// The voters of a group of which neither log nor state is left, or of a new one.
std::vector<raft::NodeId> known_or(const std::vector<raft::NodeId>& voters,
                                   const KnownMembers& members, raft::GroupId group) {
  std::vector<raft::NodeId> known = members.ids_of(group);
  return known.empty() ? voters : known;
}

// A group of its own for each owner shard, with an engine on it.
struct ShardOpener {
  Outcome<std::shared_ptr<exec::Engine>> open(uint32_t shard) const {
    const std::string dir = fmt::format("{}/data-{}", data_dir, shard);
    auto engine = try_to_open(shard, dir);
    // A store that turned out to be damaged is made anew by the second attempt.
    if (!engine && storage::is_damaged(dir)) engine = try_to_open(shard, dir);
    return engine;
  }

  Outcome<std::shared_ptr<exec::Engine>> try_to_open(uint32_t shard, const std::string& dir) const {
    const std::shared_ptr<storage::Store> store =
        TRY(open_group_store(host, members, shard, dir, store_options));
    const auto machine = std::make_shared<graph::StateMachine>();
    auto applier = TRY(in_context(opening(dir), exec::DataApplier::create(store, shard, machine)));
    const auto group = TRY(
        in_context(opening_group(data_dir),
                   host.create_group(shard, std::move(applier), known_or(voters, members, shard))));

    const auto engine = std::make_shared<exec::Engine>(
        exec::EngineShard{shard, store, machine, group}, exec::EngineCollaborators{router});
    cluster::take_batches(engine, host);
    engine->load_indexes();
    return engine;
  }

  raft::ShardHost& host;
  const KnownMembers& members;
  const std::string& data_dir;
  const storage::StoreOptions& store_options;
  const std::vector<raft::NodeId>& voters;  // of a new group
  const std::shared_ptr<const exec::ShardRouter> router;
};

// Settles who the node is, and how it proves that.
Outcome<> identify(Node& node) {
  ClusterConfig& cluster = node.config.cluster;
  TRY(check_identity(cluster));
  TRY(in_context("custodian", cluster.custodian_anchor()));
  if (auto key = TRY(in_context("custodian", cluster.custodian_signing_key()))) {
    node.handles.custodian_key = std::make_shared<const authz::Ed25519SigningKey>(std::move(*key));
  }
  if (cluster.peers.size() > 1) TRY(in_context("tls", cluster.check_peers_allowed()));
  node.tls = TRY(in_context("tls", cluster.node_tls(node.config.data_dir)));
  if (node.tls) cluster = cluster.with_https_peers();
  return {};
}

Outcome<> open(Node& node) {
  const ClusterConfig& cluster = node.config.cluster;
  const std::string& dir = node.config.data_dir;
  raft::PeerDirectory::Addresses addresses;
  std::vector<raft::NodeId> voters;
  for (const Peer& peer : cluster.peers) addresses.emplace(peer.id, peer.address);
  for (const auto& [id, address] : addresses) voters.push_back(id);
  TRY(make_private_dir(dir, "dod-raft"));
  const bool has_peers = addresses.size() > 1;
  const Past past = TRY(begin_start(dir, *cluster.node_id, has_peers));
  const auto members = std::make_shared<KnownMembers>(dir);
  TRY(set_aside_damaged_logs(raft_dir(dir), *members));
  const bool has_begun = past == Past::kKnown;
  const auto remember = [=, id = *cluster.node_id](raft::GroupId group, const raft::ConfState& conf,
                                                   const raft::PeerDirectory& known) -> Outcome<> {
    TRY(members->remember(group, conf, known));
    // Until a group has its first entry, its members are only those of the flags.
    if (has_peers && !has_begun && conf.index > 0) return end_first_start(dir, id);
    return {};
  };
  const std::shared_ptr<raft::ShardHost> host =
      TRY(in_context(opening_group(dir), raft::ShardHost::new_unserved(
                                             {.node = *cluster.node_id,
                                              .raft_dir = raft_dir(dir),
                                              .has_promised = past != Past::kNone,
                                              .peers = std::move(addresses),
                                              .tls = node.tls,
                                              .remember_members = remember,
                                              .gated_plaintext = cluster.has_gated_plaintext()})));

  TRY(make_private_dir(dir, "meta"));
  const std::shared_ptr<storage::Store> meta =
      TRY(open_group_store(*host, *members, meta::kMetaShard, dir + "/meta",
                           {.stores_on_node = cluster.owner_shard_count() + 1}));
  const auto routing = std::make_shared<meta::RoutingCache>(
      TRY(in_context(opening(dir + "/meta"), first_routing(*meta, cluster, *members))));
  const auto group = TRY(in_context(
      opening_group(dir),
      host->create_group(meta::kMetaShard, std::make_unique<meta::MetaApplier>(meta, routing),
                         known_or(TRY(meta_voters(cluster)), *members, meta::kMetaShard))));
  follow_log(*group);

  // If the store had lost its end, or all of it, the group knows other shards by now.
  const std::vector<pb::ShardInfo> shards = routing->current()->table().shards;
  const storage::StoreOptions options{.stores_on_node = static_cast<uint32_t>(shards.size()) + 1};
  const ShardOpener opener{*host,  *members,
                           dir,    options,
                           voters, std::make_shared<cluster::RoutingCacheRouter>(routing)};
  for (const pb::ShardInfo& shard : shards) {
    node.shards.push_back(TRY(opener.open(shard.shard_id)));
  }
  node.is_open = has_begun || has_peers;

  host->raft_transport_service()->add_to(node.routes);
  if (const auto allowed = cluster.check_peers_allowed(); !allowed) {
    node.handles.why_alone = allowed.error().message();
  }
  node.handles.host = host;
  node.handles.routing = routing;
  node.handles.meta =
      std::make_shared<meta::MetaGroup>(std::make_shared<meta::RaftMetaProposer>(*host), meta);
  node.handles.coordinator = std::make_shared<cluster::Coordinator>(routing, host, node.shards);
  node.handles.group_proposer =
      std::make_shared<cluster::RaftGroupProposer>(host, node.handles.coordinator);
  node.meta_handle = std::make_shared<meta::RaftMetaHandle>(host->get(meta::kMetaShard));
  progress_line(
      "kelbrant serve (raft): listening on {} (node Some({}), {} peer(s), {} owner shard(s), meta "
      "over [{}]); raft + data plane on one port",
      node.config.listen, *cluster.node_id, cluster.peers.size(), node.shards.size(),
      fmt::join(cluster.meta_members, ", "));
  return {};
}

Result<> in_bring_up(const Outcome<>& done) {
  if (done) return {};
  return fail(Error(Error::kInternal, "raft cluster bring-up failed: " + done.error().text));
}

}  // namespace

Result<> open_cluster_node(Node& node) {
  TRY(in_bring_up(identify(node)));
  // A new directory keeps the id that it is opened with. If the address is taken, that may be wrong
  // as well, so it is not stored.
  const auto owner = FileSystem::real().stat(node.config.data_dir + "/node-id");
  if (!owner && owner.error().is_not_found()) {
    node.listener.emplace(TRY(edge::Listener::bind(node.config.listen)));
  }
  return in_bring_up(open(node));
}

Result<> open_to_clients(Node& node) {
  if (node.is_open) return {};
  TRY(in_bring_up(await_greeting(node.config.data_dir, *node.config.cluster.node_id,
                                 *node.handles.host->raft_transport_service(),
                                 node.config.patience)));
  node.is_open = true;
  return {};
}

}  // namespace kelbrant::node
