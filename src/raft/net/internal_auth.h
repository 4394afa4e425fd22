// The proof that an internal request comes from a holder of the cluster's key ring: a keyed hash
// over the request, its target, a timestamp and a nonce. It does not say which node is calling.

#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <queue>
#include <unordered_set>
#include <utility>
#include <vector>

#include "base/bytes.h"
#include "base/clock.h"
#include "base/hash/blake3.h"
#include "base/threads/mutex.h"
#include "edge/status.h"
#include "raft/net/peer_directory.h"
#include "raft/types.h"
#include "wire/pb/raft.h"

namespace kelbrant::raft {

struct KeyringKey {
  uint32_t id = 0;
  Blake3Key key = {};
};

// The cluster's keys, as this node knows them by now. Any thread may ask.
class InternalRpcKeyring {
 public:
  virtual ~InternalRpcKeyring() = default;

  // The key to sign with; nothing while none is known.
  virtual std::optional<KeyringKey> active_key() const = 0;
  virtual std::optional<Blake3Key> key_by_id(uint32_t key_id) const = 0;
};

class InternalRpcAuthenticator {
 public:
  // The most requests that are accepted within a minute.
  static constexpr size_t kReplayCacheSize = 16'384;

  InternalRpcAuthenticator(NodeId node, std::shared_ptr<const PeerDirectory> peers,
                           std::shared_ptr<const InternalRpcKeyring> keyring,
                           size_t replay_cache_size = kReplayCacheSize,
                           const Clock& clock = Clock::system());

  // Replaces `auth`. All other fields must be final by now.
  edge::Result<> sign(NodeId target, pb::PackSourceReadReq& request) const;
  edge::Result<> sign(NodeId target, pb::PackArtifactReadReq& request) const;
  edge::Result<> sign(NodeId target, pb::ClientWriteReq& request) const;

  // Accepts each signed request once.
  edge::Result<> verify(const pb::PackSourceReadReq& request);
  edge::Result<> verify(const pb::PackArtifactReadReq& request);
  edge::Result<> verify(const pb::ClientWriteReq& request);

 private:
  // A nonce and the id of the key it was used with.
  using Use = std::array<char, 20>;
  struct HashUse {
    // Only nonces with a verified tag are kept. Those are random, and need no further mixing.
    size_t operator()(const Use& use) const { return load_le<size_t>(use.data()); }
  };

  template <typename Request>
  edge::Result<> sign_any(NodeId target, Request& request) const;
  template <typename Request>
  edge::Result<> verify_any(const Request& request);
  edge::Result<> note_use(const pb::InternalRequestAuth& auth, int64_t now_ms);

  const NodeId node_;
  const std::shared_ptr<const PeerDirectory> peers_;
  const std::shared_ptr<const InternalRpcKeyring> keyring_;
  const size_t replay_cache_size_;
  const Clock& clock_;

  Mutex mutex_;
  std::unordered_set<Use, HashUse> used_ GUARDED_BY(mutex_);
  // The same with the times until which they are kept, the earliest on top.
  std::priority_queue<std::pair<int64_t, Use>, std::vector<std::pair<int64_t, Use>>, std::greater<>>
      expiry_ GUARDED_BY(mutex_);
};

// Whether a forwarded write replaces the cluster's key. Such a one is always signed.
bool is_key_rotation(const pb::ClientWriteReq& request);

}  // namespace kelbrant::raft
