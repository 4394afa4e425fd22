// The nodes of the cluster and their addresses, for dialling them and for admitting callers: a node
// that is not listed is no peer. The startup fills it, and the cluster's membership keeps it
// current. Any thread may use it.

#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <utility>

#include "base/threads/mutex.h"
#include "raft/types.h"

namespace kelbrant::raft {

class PeerDirectory {
 public:
  using Addresses = std::map<NodeId, std::string>;

  explicit PeerDirectory(Addresses addresses = {}) : addresses_(std::move(addresses)) {}

  void set(NodeId node, std::string address) {
    WriteLock lock(mutex_);
    std::string& known = addresses_[node];
    if (known == address) return;
    known = std::move(address);
    ++version_;
  }

  // Nodes that are missing here are no longer peers.
  void replace_all(Addresses addresses) {
    WriteLock lock(mutex_);
    if (addresses_ == addresses) return;
    addresses_ = std::move(addresses);
    ++version_;
  }

  std::optional<std::string> addr(NodeId node) const {
    ReadLock lock(mutex_);
    const auto found = addresses_.find(node);
    return found == addresses_.end() ? std::nullopt : std::optional(found->second);
  }

  bool has_other_than(NodeId node) const {
    ReadLock lock(mutex_);
    return addresses_.size() > addresses_.count(node);
  }

  Addresses all() const {
    ReadLock lock(mutex_);
    return addresses_;
  }

  // Moves with every change.
  uint64_t version() const { return version_; }

 private:
  mutable SharedMutex mutex_;
  Addresses addresses_ GUARDED_BY(mutex_);
  std::atomic<uint64_t> version_ = 1;
};

}  // namespace kelbrant::raft
