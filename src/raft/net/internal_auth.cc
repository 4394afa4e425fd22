#include "raft/net/internal_auth.h"

#include <limits>
#include <string_view>
#include <utility>

#include <openssl/crypto.h>
#include <sys/random.h>

#include "wire/codec.h"

namespace kelbrant::raft {
namespace {

constexpr int64_t kLifetimeMs = 60'000;
constexpr int64_t kClockSkewMs = 5'000;
constexpr size_t kNonceSize = 16;

// What sets each kind of request apart: the context of its key, the answer to a request without a
// proof, and the fields that the proof covers. All nodes must agree on these.

std::string_view key_context(const pb::PackSourceReadReq&) {
  return "kelbrant 2025 internal RPC v1: read pack source";
}
std::string_view key_context(const pb::ClientWriteReq&) {
  return "kelbrant 2025 internal RPC v1: forwarded client write request";
}
std::string_view key_context(const pb::PackArtifactReadReq&) {
  return "kelbrant 2025 internal RPC v1: read pack artifact";
}

std::string_view text_if_missing(const pb::PackSourceReadReq&) {
  return "Pack source peer authentication is required";
}
std::string_view text_if_missing(const pb::ClientWriteReq&) {
  return "key rotation requires the existing cluster capability";
}
std::string_view text_if_missing(const pb::PackArtifactReadReq&) {
  return "Pack artifact peer authentication is required";
}

void append_sized(Bytes& out, ByteView bytes) {
  append_be<uint64_t>(out, bytes.size());
  out += bytes;
}

void append_fields(Bytes& out, const pb::PackSourceReadReq& request) {
  append_be(out, request.group);
  append_be(out, request.pack_scope_id);
  append_be(out, request.expected_records);
  append_be(out, request.max_bytes);
}
void append_fields(Bytes& out, const pb::ClientWriteReq& request) {
  append_be(out, request.group);
  append_sized(out, request.cmd ? wire::encode(*request.cmd) : Bytes());
}
void append_fields(Bytes& out, const pb::PackArtifactReadReq& request) {
  append_be(out, request.group);
  append_be(out, request.pack_scope_id);
  append_sized(out, request.pack_cid);
  append_be(out, request.max_bytes);
}

template <typename Request>
Blake3Digest compute_tag(const Blake3Key& key, const Request& request,
                         const pb::InternalRequestAuth& auth) {
  Bytes covered;
  append_fields(covered, request);
  append_be(covered, auth.target_node_id);
  append_be(covered, auth.key_id);
  append_be(covered, auth.issued_at_ms);
  covered += auth.nonce;
  return blake3_keyed(blake3_derive_key(key_context(request), as_view(key)), covered);
}

edge::Result<> refuse(std::string_view text) {
  return fail(edge::unauthenticated(std::string(text)));
}

}  // namespace

InternalRpcAuthenticator::InternalRpcAuthenticator(
    NodeId node, std::shared_ptr<const PeerDirectory> peers,
    std::shared_ptr<const InternalRpcKeyring> keyring, size_t replay_cache_size, const Clock& clock)
    : node_(node),
      peers_(std::move(peers)),
      keyring_(std::move(keyring)),
      replay_cache_size_(replay_cache_size),
      clock_(clock) {}

template <typename Request>
edge::Result<> InternalRpcAuthenticator::sign_any(NodeId target, Request& request) const {
  if (!peers_->addr(target)) {
    return fail(edge::failed_precondition("internal RPC target is not a known cluster node"));
  }
  const std::optional<KeyringKey> active = keyring_->active_key();
  if (!active) {
    return fail(edge::unavailable("internal RPC authentication keyring is not ready"));
  }
  pb::InternalRequestAuth auth{.target_node_id = target,
                               .key_id = active->id,
                               .issued_at_ms = clock_.now_ms(),
                               .nonce = Bytes(kNonceSize, '\0')};
  if (::getrandom(auth.nonce.data(), kNonceSize, 0) != kNonceSize) {
    return fail(edge::internal("drawing internal RPC authentication nonce failed"));
  }
  auth.tag = as_view(compute_tag(active->key, request, auth));
  request.auth = std::move(auth);
  return {};
}

template <typename Request>
edge::Result<> InternalRpcAuthenticator::verify_any(const Request& request) {
  if (!request.auth) return refuse(text_if_missing(request));
  const pb::InternalRequestAuth& auth = *request.auth;
  if (auth.target_node_id != node_) {
    return refuse("internal RPC authentication targets another node");
  }
  const int64_t now = clock_.now_ms();
  if (auth.issued_at_ms < now - kLifetimeMs || auth.issued_at_ms > now + kClockSkewMs) {
    return refuse("internal RPC authentication timestamp is outside the allowed window");
  }
  if (auth.nonce.size() != kNonceSize) {
    return refuse("internal RPC authentication nonce has invalid length");
  }
  if (auth.tag.size() != sizeof(Blake3Digest)) {
    return refuse("internal RPC authentication tag has invalid length");
  }
  const std::optional<Blake3Key> key = keyring_->key_by_id(auth.key_id);
  if (!key) return refuse("internal RPC authentication key is unknown");
  const Blake3Digest expected = compute_tag(*key, request, auth);
  if (CRYPTO_memcmp(expected.data(), auth.tag.data(), expected.size()) != 0) {
    return refuse("internal RPC authentication tag is invalid");
  }
  return note_use(auth, now);
}

edge::Result<> InternalRpcAuthenticator::note_use(const pb::InternalRequestAuth& auth,
                                                  int64_t now_ms) {
  Use use;
  auth.nonce.copy(use.data(), kNonceSize);
  store_be(use.data() + kNonceSize, auth.key_id);

  MutexLock lock(mutex_);
  while (!expiry_.empty() && expiry_.top().first < now_ms) {
    used_.erase(expiry_.top().second);
    expiry_.pop();
  }
  if (used_.contains(use)) return refuse("internal RPC authentication nonce was replayed");
  if (used_.size() >= replay_cache_size_) {
    return fail(edge::resource_exhausted("internal RPC authentication replay cache is full"));
  }
  used_.insert(use);
  expiry_.emplace(auth.issued_at_ms + kLifetimeMs, use);
  return {};
}

edge::Result<> InternalRpcAuthenticator::sign(NodeId target, pb::PackSourceReadReq& request) const {
  return sign_any(target, request);
}
edge::Result<> InternalRpcAuthenticator::sign(NodeId target,
                                              pb::PackArtifactReadReq& request) const {
  return sign_any(target, request);
}
edge::Result<> InternalRpcAuthenticator::sign(NodeId target, pb::ClientWriteReq& request) const {
  return sign_any(target, request);
}

edge::Result<> InternalRpcAuthenticator::verify(const pb::PackSourceReadReq& request) {
  return verify_any(request);
}
edge::Result<> InternalRpcAuthenticator::verify(const pb::PackArtifactReadReq& request) {
  return verify_any(request);
}
edge::Result<> InternalRpcAuthenticator::verify(const pb::ClientWriteReq& request) {
  return verify_any(request);
}

bool is_key_rotation(const pb::ClientWriteReq& request) {
  const pb::MetaCommand* const command = request.cmd ? request.cmd->cmd.meta() : nullptr;
  return command != nullptr && command->cmd.rotate_node_key() != nullptr;
}

}  // namespace kelbrant::raft
