// What a group needs of the network. Messages come in through its `Inbox`, and images go out
// through the leases of the `SnapshotStore`.

#pragma once

#include <stop_token>

#include <fmt/core.h>

#include "raft/core/message.h"
#include "raft/error.h"
#include "raft/snapshot_store.h"
#include "raft/types.h"

namespace kelbrant::raft {

class MessageSink {
 public:
  virtual ~MessageSink() = default;

  // Called on the driver thread, which it must not hold up. A message may be lost; if the sink
  // learns of that, it posts `msg::Unreachable`.
  virtual void send(core::Message message) = 0;
};

class SnapshotFetcher {
 public:
  virtual ~SnapshotFetcher() = default;

  // Brings the image from the node that serves it into this node's staging store, through a
  // `FetchWriter`; the group verifies it afterwards. Called on a worker thread, for one image of a
  // group at a time. The group cannot stop before it returns, so it gives up when asked to.
  virtual Outcome<> fetch(const SnapshotDescriptor& image, NodeId serving_node,
                          std::stop_token stop) = 0;
};

// For a group without peers.
class NullSink final : public MessageSink {
 public:
  void send(core::Message) override {}
};

class NoSnapshotFetcher final : public SnapshotFetcher {
 public:
  Outcome<> fetch(const SnapshotDescriptor& image, NodeId serving_node, std::stop_token) override {
    return fail(
        Failure{fmt::format("no snapshot transport configured: cannot fetch {} from node {}",
                            image.snapshot_id, serving_node)});
  }
};

}  // namespace kelbrant::raft
