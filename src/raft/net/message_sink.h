// Sends the messages of one group's driver to the other members, each with one `Deliver` call.

#pragma once

#include <memory>
#include <utility>

#include "raft/mailbox.h"
#include "raft/net/peer_channels.h"
#include "raft/net/peer_directory.h"
#include "raft/transport.h"

namespace kelbrant::raft {

class GrpcMessageSink final : public MessageSink {
 public:
  // The inbox is that of the group's own driver, and gets `msg::Unreachable` when a call fails.
  GrpcMessageSink(NodeId self, GroupId group, Inbox inbox,
                  std::shared_ptr<const PeerDirectory> peers,
                  std::shared_ptr<PeerChannels> channels)
      : self_(self),
        group_(group),
        inbox_(std::move(inbox)),
        peers_(std::move(peers)),
        channels_(std::move(channels)) {}

  // The messages to one peer leave in the order of the calls.
  void send(core::Message message) override;

 private:
  const NodeId self_;
  const GroupId group_;
  const Inbox inbox_;
  const std::shared_ptr<const PeerDirectory> peers_;
  const std::shared_ptr<PeerChannels> channels_;
};

}  // namespace kelbrant::raft
