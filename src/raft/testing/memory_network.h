// The transport of one group whose members all live in this process. Messages travel as their
// bytes, and images from one staging store to another. Any thread may call anything.

#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>

#include "base/bytes.h"
#include "base/threads/mutex.h"
#include "raft/raft_node.h"

namespace kelbrant::raft {

// Outlives the members that it connects.
class MemoryNetwork {
 public:
  // Sees every message that would arrive, may change it, and says whether it does.
  using Filter = std::function<bool(core::Message&)>;
  // Sees every image on its way, and may damage it or fail the fetch.
  using ImageHook = std::function<Outcome<>(NodeId serving_node, Bytes& image)>;

  // Gives the member its sink and its fetcher, in place of any earlier member with its id.
  void connect(GroupParts& parts);
  void disconnect(NodeId node);

  // Nothing reaches or leaves an isolated node.
  void isolate(NodeId node);
  void heal();

  void set_filter(Filter filter);
  void set_image_hook(ImageHook hook);

 private:
  class Link;

  struct Endpoint {
    Inbox inbox;
    std::shared_ptr<SnapshotStore> snapshots;
  };

  std::optional<Endpoint> route(NodeId from, NodeId to) const REQUIRES(mutex_);

  mutable Mutex mutex_;
  std::map<NodeId, Endpoint> endpoints_ GUARDED_BY(mutex_);
  std::set<NodeId> isolated_ GUARDED_BY(mutex_);
  Filter filter_ GUARDED_BY(mutex_);
  ImageHook image_hook_ GUARDED_BY(mutex_);
};

}  // namespace kelbrant::raft
