// The node's gRPC connections to other nodes. There is one set of them, which all groups and all
// callers share; with TLS, each peer must prove that it is the one the node knows by its address.
//
// A channel connects at its first call, and again whenever the connection is lost. So a channel to
// a node that is down remains valid, and only its calls fail.

#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <utility>

#include "base/threads/mutex.h"
#include "raft/error.h"
#include "raft/net/node_tls.h"
#include "raft/net/peer_pins.h"
#include "raft/types.h"
#include "wire/client/channel.h"

namespace kelbrant::raft {

// The largest reply, or item of a reply stream, that a node sends to another.
inline constexpr size_t kMaxReplyBytes = (9 << 20) + 64;

// With it, a member of a cluster tells another one by which number it knows it.
inline constexpr std::string_view kMemberHeader = "kelbrant-member";

class PeerChannels {
 public:
  // Both are absent in plaintext; there are pins only in auto mode.
  explicit PeerChannels(std::shared_ptr<const NodeTls> tls = nullptr,
                        std::shared_ptr<PeerPins> pins = nullptr)
      : tls_(std::move(tls)), pins_(std::move(pins)) {}

  // For all calls but `Deliver`. On first contact this may wait for the peer's certificate, as long
  // as `PeerPins::kFetchTimeout`.
  Outcome<wire::Channel> channel(NodeId node, const std::string& address);

  // For `Deliver`, on a connection that is used for nothing else: no number of waiting writes and
  // no image on its way may hold up the messages that writes wait for. This never waits, but fails
  // while the peer's certificate is still being fetched.
  Outcome<wire::Channel> message_channel(NodeId node, const std::string& address);

  // Sends `kMemberHeader`, and connects for it if need be. Never waits. A member of a cluster does
  // so to each other one again and again: whoever has lost its disk learns so that it is a member.
  void greet(NodeId node, const std::string& address);

  // Tells the operator, once, if a call has failed because the peer cannot prove who it is.
  void explain(NodeId node, const std::string& address, const wire::Status& failure);

 private:
  struct Channels {
    std::string target;
    uint64_t pins;  // their version when these were opened
    wire::Channel messages;
    wire::Channel calls;
  };

  Outcome<wire::Channel> find_or_open(NodeId node, const std::string& address,
                                      wire::Channel Channels::* which,
                                      std::chrono::milliseconds timeout);
  const Channels* find(NodeId node, const std::string& target, uint64_t pins) const
      REQUIRES(mutex_);
  Failure report(NodeId node, Failure failure);

  // Nothing if the peer's certificate has not been fetched in time.
  std::optional<Outcome<std::string>> trusted_roots(const HostPort& peer,
                                                    std::chrono::milliseconds timeout) const;

  const std::shared_ptr<const NodeTls> tls_;
  const std::shared_ptr<PeerPins> pins_;

  Mutex mutex_;
  std::map<NodeId, Channels> channels_ GUARDED_BY(mutex_);
  std::set<std::pair<NodeId, std::string>> reported_ GUARDED_BY(mutex_);
};

}  // namespace kelbrant::raft
