// Decides by its certificate whether a caller is a node of the cluster.

#pragma once

#include <cstdint>
#include <memory>
#include <unordered_set>
#include <utility>

#include "base/bytes.h"
#include "base/threads/mutex.h"
#include "edge/call.h"
#include "raft/net/peer_directory.h"
#include "raft/types.h"

namespace kelbrant::raft {

// A cache of the certificates of callers that were verified as peers. It is cleared when `version`,
// that of the data they were checked against, changes.
class KnownCallers {
 public:
  bool contains(const edge::Peer& caller, uint64_t version) {
    MutexLock lock(mutex_);
    if (std::exchange(version_, version) != version) certificates_.clear();
    return certificates_.contains(caller.certificates[0]);
  }

  void add(const edge::Peer& caller, uint64_t version) {
    MutexLock lock(mutex_);
    if (version_ == version) certificates_.insert(caller.certificates[0]);
  }

 private:
  Mutex mutex_;
  std::unordered_set<Bytes> certificates_ GUARDED_BY(mutex_);
  uint64_t version_ GUARDED_BY(mutex_) = 0;
};

// Recognises peers where an operator's CA issues all certificates, perhaps also those of clients.
// So a peer's must be for the host of another node in the directory. Any thread may ask.
class PeerCertificates {
 public:
  PeerCertificates(NodeId self, std::shared_ptr<const PeerDirectory> peers)
      : self_(self), peers_(std::move(peers)) {}

  bool knows(const edge::Peer& caller);

 private:
  const NodeId self_;
  const std::shared_ptr<const PeerDirectory> peers_;
  KnownCallers known_;
};

}  // namespace kelbrant::raft
