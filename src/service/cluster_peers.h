// Asks the other nodes of the cluster for what only they know, such as their usage figures:
//
//   const CallerCredentials caller(call, delegations);
//   for (auto& [node, reply] : peers.ask_all(caller, pb::LlmConfigService::kGetLlmUsage,
//                                            {.local_only = true}, {.timeout = 3s})) ...

#pragma once

#include <map>
#include <memory>
#include <optional>
#include <type_traits>
#include <utility>
#include <vector>

#include "base/function_ref.h"
#include "base/threads/mutex.h"
#include "meta/routing.h"
#include "raft/net/shard_host.h"
#include "service/caller_credentials.h"
#include "service/methods.h"
#include "wire/client/channel.h"

namespace kelbrant::service {

// Any thread may use it.
class ClusterPeers {
 public:
  ClusterPeers(std::shared_ptr<const raft::ShardHost> host,
               std::shared_ptr<const meta::RoutingCache> routing)
      : host_(std::move(host)), routing_(std::move(routing)) {}

  // Null on a node without a cluster.
  static std::shared_ptr<const ClusterPeers> of(const Collaborators& node);

  raft::NodeId self() const { return host_->node_id(); }

  // The nodes of the directory, without this one and those that have left the cluster.
  std::vector<pb::NodeInfo> others() const;

  wire::CallResult<wire::Channel> channel(const pb::NodeInfo& peer) const;

  // Visits all at the same time, each on a thread of its own, and waits for the last.
  void visit_all(FunctionRef<void(const pb::NodeInfo& peer)> visit) const;

  template <typename Reply>
  using Replies = std::map<raft::NodeId, wire::CallResult<Reply>>;

  // Puts one question to all of them at once and waits for the last answer. There is a reply or a
  // failure for each.
  template <typename Request, typename Reply>
  Replies<Reply> ask_all(const CallerCredentials& caller,
                         wire::Method<Request, Reply, wire::Streaming::kNone> method,
                         const std::type_identity_t<Request>& request,
                         const wire::CallOptions& options) const {
    return ask_each(caller, method, [&](raft::NodeId) { return std::optional(request); }, options);
  }

  // The same with a question of its own for each, or nothing for those that need not be asked.
  template <typename Request, typename Reply, typename MakeRequest>
  Replies<Reply> ask_each(const CallerCredentials& caller,
                          wire::Method<Request, Reply, wire::Streaming::kNone> method,
                          const MakeRequest& make_request, const wire::CallOptions& options) const {
    Mutex mutex;
    Replies<Reply> replies;
    visit_all([&](const pb::NodeInfo& peer) {
      const std::optional<Request> request = make_request(peer.node_id);
      if (!request) return;
      wire::CallResult<Reply> reply = ask(caller, peer, method, *request, options);
      const MutexLock lock(mutex);
      replies.emplace(peer.node_id, std::move(reply));
    });
    return replies;
  }

  template <typename Request, typename Reply>
  wire::CallResult<Reply> ask(const CallerCredentials& caller, const pb::NodeInfo& peer,
                              wire::Method<Request, Reply, wire::Streaming::kNone> method,
                              const std::type_identity_t<Request>& request,
                              const wire::CallOptions& options) const {
    const wire::Channel to = TRY(channel(peer));
    return caller.ask(
        to, options, [&](const wire::CallOptions& with) { return to.call(method, request, with); });
  }

 private:
  const std::shared_ptr<const raft::ShardHost> host_;
  const std::shared_ptr<const meta::RoutingCache> routing_;
};

}  // namespace kelbrant::service
