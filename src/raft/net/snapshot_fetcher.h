// Brings the image of a snapshot from the node that has it into this node's staging store, a piece
// at a time.

#pragma once

#include <memory>
#include <stop_token>
#include <utility>

#include "raft/net/peer_channels.h"
#include "raft/net/peer_directory.h"
#include "raft/snapshot_store.h"
#include "raft/transport.h"

namespace kelbrant::raft {

class GrpcSnapshotFetcher final : public SnapshotFetcher {
 public:
  GrpcSnapshotFetcher(std::shared_ptr<const PeerDirectory> peers,
                      std::shared_ptr<PeerChannels> channels,
                      std::shared_ptr<SnapshotStore> snapshots)
      : peers_(std::move(peers)),
        channels_(std::move(channels)),
        snapshots_(std::move(snapshots)) {}

  // Takes `fetch_timeout` at most, dialling included.
  Outcome<> fetch(const SnapshotDescriptor& image, NodeId serving_node,
                  std::stop_token stop) override;

 private:
  const std::shared_ptr<const PeerDirectory> peers_;
  const std::shared_ptr<PeerChannels> channels_;
  const std::shared_ptr<SnapshotStore> snapshots_;
};

}  // namespace kelbrant::raft
