// Who a node is among its peers, and how they talk: what the flags and variables of `serve` say,
// and what the start of a node derives from it.

#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "authz/keys/ed25519.h"
#include "node/config_error.h"
#include "raft/net/node_tls.h"

namespace kelbrant::node {

// The pieces between commas that hold something, untrimmed.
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

// The operator has said so, and not only said nothing.
struct NoTls {};

using TlsSettings = std::variant<NoTls, AutoTls, ManualTls>;

struct ClusterConfig {
  // "0=http://a:1,1=http://b:1"; empty pieces are skipped.
  static ConfigResult<std::vector<Peer>> parse_peers(std::string_view text);

  // "0,1,2", likewise.
  static ConfigResult<std::vector<uint64_t>> parse_meta_members(std::string_view text);

  // 64 hexadecimal digits, perhaps behind "0x".
  static ConfigResult<authz::Ed25519PublicKey> parse_custodian_pubkey(std::string_view text);

  // Whether this node is one of a cluster that the user has described.
  bool names_a_cluster() const { return node_id || !peers.empty() || !meta_members.empty(); }

  // Makes this node the only one of its cluster. Where it listens on all addresses, its own is the
  // loopback one.
  void stand_alone(const std::string& listen);

  // The requested number, or else one for each peer; at least 1.
  uint32_t owner_shard_count() const;

  // The key that every right to use this cluster goes back to. Without one the cluster is open.
  ConfigResult<std::optional<authz::Ed25519PublicKey>> custodian_anchor() const;

  // From the custodian's key file, if one is named, which only its owner may be able to read.
  ConfigResult<std::optional<authz::Ed25519SigningKey>> custodian_signing_key() const;

  // The node's certificate and what it trusts; null if TLS is off. Material that it mints goes into
  // the data directory.
  ConfigResult<std::shared_ptr<const raft::NodeTls>> node_tls(const std::string& data_dir) const;

  // An access gate that is closed to clients, on a port where anyone can pass for another node.
  bool has_gated_plaintext() const {
    return custodian_pubkey && (!tls || std::holds_alternative<NoTls>(*tls));
  }

  // Such a node has peers only if the operator has expressly gone without TLS.
  ConfigResult<> check_peers_allowed() const;

  // By what names this node may be called: its machine's, that in its own entry among the peers,
  // and those that it was given.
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
