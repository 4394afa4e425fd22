// Asks the other nodes of the cluster for what only they know, such as their usage figures:
//
//   const CallerCredentials caller(call, delegations);
//   for (auto& [node, reply] : peers.ask_all(caller, pb::LlmConfigService::kGetLlmUsage,
//                                            {.local_only = true}, {.timeout = 3s})) ...

#pragma once

#include <map>
#include <memory>
#include <type_traits>
#include <utility>

#include "base/function_ref.h"
#include "base/mutex.h"
#include "meta/routing.h"
#include "raft/net/shard_host.h"
#include "service/caller_credentials.h"
#include "wire/client/channel.h"

namespace kelbrant::service {

// Any thread may use it.
class ClusterPeers {
 public:
  ClusterPeers(std::shared_ptr<const raft::ShardHost> host,
               std::shared_ptr<const meta::RoutingCache> routing)
      : host_(std::move(host)), routing_(std::move(routing)) {}

  raft::NodeId self() const { return host_->node_id(); }

  // Puts one question to all of them at once and waits for the last answer. There is a reply or a
  // failure for each.
  template <typename Request, typename Reply>
  std::map<raft::NodeId, wire::CallResult<Reply>> ask_all(
      const CallerCredentials& caller, wire::Method<Request, Reply, wire::Streaming::kNone> method,
      const std::type_identity_t<Request>& request, const wire::CallOptions& options) const {
    Mutex mutex;
    std::map<raft::NodeId, wire::CallResult<Reply>> replies;
    for_each([&](raft::NodeId peer, wire::CallResult<wire::Channel> channel) {
      const auto send = [&](const wire::CallOptions& with) {
        return channel->call(method, request, with);
      };
      wire::CallResult<Reply> reply =
          channel ? caller.ask(*channel, options, send) : fail(std::move(channel).error());
      const MutexLock lock(mutex);
      replies.emplace(peer, std::move(reply));
    });
    return replies;
  }

 private:
  using Visit = FunctionRef<void(raft::NodeId, wire::CallResult<wire::Channel>)>;

  // Visits all at the same time, each on a thread of its own.
  void for_each(Visit visit) const;

  const std::shared_ptr<const raft::ShardHost> host_;
  const std::shared_ptr<const meta::RoutingCache> routing_;
};

}  // namespace kelbrant::service
