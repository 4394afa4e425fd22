// A node's identity, its peers and its TLS: what the flags and environment variables of `serve`
// say, and what the start of a node derives from them.

#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "authz/keys/ed25519.h"
#include "base/result.h"
#include "raft/net/node_tls.h"

namespace kelbrant::node {

// The non-empty pieces between commas, untrimmed.
std::vector<std::string_view> list_items(std::string_view text);

struct Peer {
  uint64_t id = 0;
  std::string address;  // as given, and not checked here

  bool operator==(const Peer&) const = default;
};

struct AutoTls {
  bool accept_first = false;
};

struct ManualTls {
  std::string cert;  // these are paths
  std::string key;
  std::optional<std::string> ca;
};

// TLS that the operator has expressly switched off, and not only left unconfigured.
struct NoTls {};

using TlsSettings = std::variant<NoTls, AutoTls, ManualTls>;

struct ClusterConfig {
  // "0=http://a:1,1=http://b:1"; empty pieces are skipped.
  static Result<std::vector<Peer>> parse_peers(std::string_view text);

  // "0,1,2", likewise.
  static Result<std::vector<uint64_t>> parse_meta_members(std::string_view text);

  // 64 hexadecimal digits, perhaps behind "0x".
  static Result<authz::Ed25519PublicKey> parse_custodian_pubkey(std::string_view text);

  // Whether this node is one of a cluster that the user has described.
  bool names_a_cluster() const { return node_id || !peers.empty() || !meta_members.empty(); }

  // Makes this node the only one of its cluster. If it listens on all addresses, it is its own peer
  // at the loopback address.
  void stand_alone(const std::string& listen);

  // The requested number, or else one for each peer; at least 1.
  uint32_t owner_shard_count() const;

  // The custodian's public key, the root of all delegated rights. Without one the cluster is open.
  Result<std::optional<authz::Ed25519PublicKey>> custodian_anchor() const;

  // From the custodian's key file, if one is named. An error if others than its owner can read it.
  Result<std::optional<authz::Ed25519SigningKey>> custodian_signing_key() const;

  // The node's certificate and what it trusts; null if TLS is off. Material that it mints goes into
  // the data directory.
  Result<std::shared_ptr<const raft::NodeTls>> node_tls(const std::string& data_dir) const;

  bool has_tls() const { return tls && !std::holds_alternative<NoTls>(*tls); }

  // Whether clients must pass a gate, but without TLS anyone can pass for another node.
  bool has_gated_plaintext() const { return custodian_pubkey && !has_tls(); }

  // An error for such a node, which may have peers only if the operator has switched TLS off.
  Result<> check_peers_allowed() const;

  // The host names of this node: the machine's, the one in its own entry of `peers`, and `sans`.
  std::vector<std::string> host_names() const;

  // A copy in which every peer is reached over TLS.
  ClusterConfig with_https_peers() const;

  std::optional<uint64_t> node_id;
  std::vector<Peer> peers;
  std::vector<uint64_t> meta_members;  // the voters of the meta group
  std::optional<std::string> custodian_key;
  std::optional<TlsSettings> tls;
  std::vector<std::string> sans;  // further names of this node
  uint32_t owner_shards = 0;      // 0: not given
  std::optional<authz::Ed25519PublicKey> custodian_pubkey;
  bool no_auto_balance = false;
};

}  // namespace kelbrant::node
