// What a node offers to its peers: `RaftService` on its port. docs/transport.md says whom each mode
// lets in.
//
// Nothing here can delay `Deliver`, on which all commits depend: it runs on the I/O thread, and a
// forwarded write takes no thread while it waits to be committed, unless it has to be committed in
// turn, as wipes do. Both have memory of their own (`edge::Traffic`).

#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <optional>
#include <string_view>

#include "base/threads/mutex.h"
#include "edge/call.h"
#include "edge/routes.h"
#include "raft/net/hosted_groups.h"
#include "raft/net/internal_auth.h"
#include "raft/net/peer_directory.h"
#include "raft/snapshot_store.h"

namespace kelbrant::raft {

// The node's authenticator, once the key ring is known.
class AuthenticatorSlot {
 public:
  void set(std::shared_ptr<InternalRpcAuthenticator> authenticator) {
    MutexLock lock(mutex_);
    authenticator_ = std::move(authenticator);
  }
  std::shared_ptr<InternalRpcAuthenticator> get() const {
    MutexLock lock(mutex_);
    return authenticator_;
  }

 private:
  mutable Mutex mutex_;
  std::shared_ptr<InternalRpcAuthenticator> authenticator_ GUARDED_BY(mutex_);
};

struct TransportParts {
  NodeId self = 0;
  std::shared_ptr<const HostedGroups> groups;
  std::shared_ptr<const PeerDirectory> peers;
  std::shared_ptr<SnapshotStore> snapshots;
  std::shared_ptr<const AuthenticatorSlot> authenticator;

  // Whether a caller has proved to be a node of the cluster. Null in plaintext, where none can.
  std::function<bool(const edge::Peer&)> is_peer;

  // Every forwarded write must be signed, and not only those that replace the cluster's key.
  bool signs_every_write = false;
};

class RaftTransportService : public std::enable_shared_from_this<RaftTransportService> {
 public:
  explicit RaftTransportService(TransportParts parts) : parts_(std::move(parts)) {}

  // The routes keep the service alive.
  void add_to(edge::Routes& routes);

  // Refuses whoever is no peer. All methods for peers have it among their options, so that no
  // message is taken from a stranger.
  edge::Result<> admit(const edge::Call& call) const;

  // Whether a caller takes this node, which has no peers, for a member of its cluster. Anybody can
  // say so: if the node has lost its disk, it knows none of the others and no certificate.
  bool is_taken_for_member() const { return is_taken_for_member_; }

  // Requests that read packs must be signed, too. Their methods are offered in pack/installed/.
  edge::Result<> check(const pb::PackSourceReadReq& request) const;
  edge::Result<> check(const pb::PackArtifactReadReq& request) const;

 private:
  template <typename Request>
  edge::Result<> check_signed(const Request& request, std::string_view what) const;

  edge::Result<pb::RaftDeliverAck> deliver(pb::RaftMessage message) const;
  edge::Result<> client_write(const pb::ClientWriteReq& request,
                              edge::Writer<pb::ClientWriteReply> reply) const;
  edge::Result<> verify(const pb::ClientWriteReq& request) const;
  edge::Result<> fetch_snapshot(const pb::FetchSnapshotRequest& request,
                                const edge::Writer<pb::RaftSnapshotChunk>& chunks) const;

  const TransportParts parts_;
  mutable std::atomic<bool> is_taken_for_member_ = false;
};

}  // namespace kelbrant::raft
