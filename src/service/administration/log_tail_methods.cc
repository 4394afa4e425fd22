// Debug events as they happen, from all nodes. A caller's own node sends it events straight from
// whoever reports them. Those of each other node come over a stream that lasts as long as the call.

#include <chrono>
#include <memory>
#include <optional>
#include <utility>

#include "logs/debug_log.h"
#include "logs/event_filter.h"
#include "service/cluster_peers.h"
#include "service/methods.h"
#include "wire/pb/debug_log.h"

namespace kelbrant::service {
namespace {

using pb::LogService;
using Frames = edge::Writer<pb::StreamLogsResponse>;

pb::StreamLogsResponse warning(pb::PeerWarning of_peer) {
  pb::StreamLogsResponse frame;
  frame.item.set_warning(std::move(of_peer));
  return frame;
}

// Passes on what a peer sends, and tells when it goes away and when it is back.
class Relay {
 public:
  Relay(const ClusterPeers& peers, const CallerCredentials& caller, edge::Call& call,
        const pb::StreamLogsRequest& request, const Frames& frames)
      : peers_(peers), caller_(caller), call_(call), request_(request), frames_(frames) {}

  void run(const pb::NodeInfo& peer) const {
    constexpr std::chrono::seconds kPause(2);
    bool is_down = false;
    do {
      const edge::Result<> ended = relay(peer, is_down);
      if (call_.cancelled()) return;
      if (ended) continue;
      // A peer that was away refuses a signature that has expired since: only the caller can renew
      // it, with a new call.
      if (ended.error().code == edge::StatusCode::kFailedPrecondition) {
        if (const auto valid = caller_.check_expiry(); !valid) return frames_.finish(valid.error());
      }
      if (is_down) continue;
      is_down = true;
      (void)frames_.send(warning({.node_id = peer.node_id, .detail = ended.error().text}));
    } while (call_.sleep_for(kPause));
  }

 private:
  edge::Result<> relay(const pb::NodeInfo& peer, bool& is_down) const {
    // A stream is silent until something happens. So a question tells first whether the peer is
    // there, and has the delegations that it needs to let the caller in.
    constexpr std::chrono::seconds kTimeout(5);
    const wire::Channel channel = TRY(peers_.channel(peer, raft::Purpose::kStreams));
    TRY(caller_.ask(channel, {.timeout = kTimeout, .stop = call_.stop_token()},
                    [&](const wire::CallOptions& options) {
                      return channel.call(LogService::kGetLogs, {.limit = 1, .local_only = true},
                                          options);
                    }));
    auto events = channel.read(LogService::kStreamLogs, request_,
                               caller_.with_invocation({.stop = call_.stop_token()}));
    if (std::exchange(is_down, false)) {
      TRY(frames_.send(warning({.node_id = peer.node_id, .recovered = true})));
    }
    while (const auto frame = TRY(events.next())) TRY(frames_.send(*frame));
    return {};
  }

  const ClusterPeers& peers_;
  const CallerCredentials& caller_;
  edge::Call& call_;
  const pb::StreamLogsRequest request_;
  const Frames& frames_;
};

}  // namespace

void log_tail_methods(const Collaborators& node, edge::Routes& routes) {
  const auto log = node.debug_log;
  if (!log) return;
  const auto peers = ClusterPeers::of(node);

  const auto tail = [=](edge::Call& call, pb::StreamLogsRequest request,
                        const Frames& frames) -> edge::Result<> {
    log->live().follow(
        [filter = logs::EventFilter(request.filter), frames](const pb::DebugEvent& event) {
          if (!filter.matches(event)) return;
          pb::StreamLogsResponse frame;
          frame.item.set_event(event);
          frames.try_send(frame);
        },
        call.stop_token());
    frames.send_headers();
    if (!peers || request.local_only) return {};
    request.local_only = true;
    const CallerCredentials caller(call);
    const Relay relay(*peers, caller, call, request, frames);
    peers->visit_all([&](const pb::NodeInfo& peer) { relay.run(peer); });
    return {};
  };
  routes.add(LogService::kStreamLogs, tail, {.queued_replies = 256});
}

}  // namespace kelbrant::service
