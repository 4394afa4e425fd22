// Who a caller with a certificate is: a node of the cluster, or anyone else.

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

// The own certificates of callers that were found to be peers. They count for one version of what
// that was judged by, so that only a peer's first call after a change takes the work.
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

// The peers where an operator's CA issues all certificates, perhaps those of clients, too. So a
// peer's must be for the host at which the directory has another node. Any thread may ask.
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
