#include "node/cluster_config.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <climits>
#include <ranges>

#include <arpa/inet.h>
#include <fmt/format.h>
#include <sys/stat.h>
#include <unistd.h>

#include "authz/keys/key_file.h"
#include "base/env.h"
#include "base/files/file.h"
#include "base/text/hex.h"

namespace kelbrant::node {
namespace {

Error error(std::string message) { return {Error::kInvalidArgument, std::move(message)}; }

std::string message(const std::string& path, const authz::KeyFileError& error) {
  using Kind = authz::KeyFileError::Kind;
  switch (error.kind) {
    case Kind::kUnreadable:
      return fmt::format("cannot read --custodian-key {}: {}", path, error.io_reason);
    case Kind::kNoText:
      return "custodian key file is neither 32 raw bytes nor hex";
    case Kind::kWrongSize:
      return fmt::format("custodian key must be 32 raw bytes or 64 hex chars, got {} bytes",
                         error.size);
    case Kind::kNoDigits:
      return "custodian key contains a non-hex character";
  }
  fatal("every kind of error has a message");
}

// 0.0.0.0 or ::, in any spelling.
bool is_unspecified(const std::string& host) {
  std::array<uint8_t, sizeof(in6_addr)> address{};
  const int family = host.find(':') == host.npos ? AF_INET : AF_INET6;
  return ::inet_pton(family, host.c_str(), address.data()) == 1 &&
         std::ranges::count(address, 0) == std::ssize(address);
}

// Where this node is reached, as the list of its peers says.
std::optional<std::string> own_host(const ClusterConfig& config) {
  for (const Peer& peer : config.peers) {
    const auto address = raft::host_port(peer.address);
    if (peer.id == config.node_id && address) return address->host;
  }
  return std::nullopt;
}

}  // namespace

std::vector<std::string_view> list_items(std::string_view text) {
  std::vector<std::string_view> items;
  for (const auto piece : std::views::split(text, ',')) {
    if (!piece.empty()) items.emplace_back(piece.begin(), piece.end());
  }
  return items;
}

Result<std::vector<Peer>> ClusterConfig::parse_peers(std::string_view text) {
  std::vector<Peer> peers;
  for (const std::string_view item : list_items(text)) {
    const size_t equals = item.find('=');
    if (equals == item.npos) {
      return fail(error(fmt::format("peer '{}' is not 'node_id=addr'", item)));
    }
    const std::string_view id_text = item.substr(0, equals);
    const std::optional<uint64_t> id = parse_decimal(id_text);
    if (!id) return fail(error(fmt::format("peer id '{}' is not a u64", id_text)));
    peers.push_back({*id, std::string(item.substr(equals + 1))});
  }
  return peers;
}

Result<std::vector<uint64_t>> ClusterConfig::parse_meta_members(std::string_view text) {
  std::vector<uint64_t> members;
  for (const std::string_view item : list_items(text)) {
    const std::optional<uint64_t> id = parse_decimal(item);
    if (!id) return fail(error(fmt::format("meta member '{}' is not a u64", item)));
    members.push_back(*id);
  }
  return members;
}

Result<authz::Ed25519PublicKey> ClusterConfig::parse_custodian_pubkey(std::string_view text) {
  if (text.starts_with("0x")) text.remove_prefix(2);
  authz::Ed25519PublicKey key;
  if (text.size() != 2 * key.size()) {
    return fail(error(
        fmt::format("custodian pubkey must be 64 hex chars (32 bytes), got {}", text.size())));
  }
  for (size_t i = 0; i < key.size(); ++i) {
    const std::optional<Bytes> byte = from_hex(text.substr(2 * i, 2));
    if (!byte) {
      return fail(error(fmt::format("custodian pubkey has a non-hex byte at position {}", i)));
    }
    key[i] = static_cast<uint8_t>(byte->front());
  }
  return key;
}

void ClusterConfig::stand_alone(const std::string& listen) {
  const auto address = raft::host_port(listen);
  INVARIANT(address, "synthesised self-peer is valid");
  const raft::HostPort own{is_unspecified(address->host) ? "127.0.0.1" : address->host,
                           address->port};
  node_id = 0;
  peers = {{0, "http://" + own.target()}};
  meta_members = {0};
}

uint32_t ClusterConfig::owner_shard_count() const {
  if (owner_shards > 0) return owner_shards;
  return meta_members.empty() ? 1 : std::max<uint32_t>(peers.size(), 1);
}

Result<std::optional<authz::Ed25519PublicKey>> ClusterConfig::custodian_anchor() const {
  if (custodian_pubkey && !authz::is_ed25519_public_key(*custodian_pubkey)) {
    return fail(error(
        "custodian pubkey is not a valid Ed25519 key: its bytes are not a point of the curve"));
  }
  return custodian_pubkey;
}

Result<std::optional<authz::Ed25519SigningKey>> ClusterConfig::custodian_signing_key() const {
  if (!custodian_key) return std::nullopt;
  const std::string& path = *custodian_key;
  struct stat info{};
  if (::stat(path.c_str(), &info) != 0) {
    return fail(error(fmt::format("cannot stat --custodian-key {}: {}", path,
                                  IoError::from_errno(errno).message())));
  }
  if ((info.st_mode & 077) != 0) {
    return fail(error(
        fmt::format("--custodian-key {} is group/world-accessible (mode {:o}); restrict it to 0600 "
                    "(owner-only)",
                    path, info.st_mode & 0777)));
  }
  const auto key = authz::read_key_file(path);
  if (!key) return fail(error(message(path, key.error())));
  if (custodian_pubkey && *custodian_pubkey != key->public_key()) {
    return fail(error("--custodian-key public key does not match --custodian-pubkey"));
  }
  return *key;
}

Result<std::shared_ptr<const raft::NodeTls>> ClusterConfig::node_tls(
    const std::string& data_dir) const {
  if (!has_tls()) return nullptr;
  raft::Outcome<std::shared_ptr<const raft::NodeTls>> material;
  if (const auto* manual = std::get_if<ManualTls>(&*tls)) {
    if (!manual->ca && !peers.empty()) {
      return fail(
          error("--tls manual in cluster mode requires --tls-ca (the trust root peers are verified "
                "against)"));
    }
    material = raft::NodeTls::from_files(manual->cert, manual->key, manual->ca);
  } else {
    const auto& automatic = std::get<AutoTls>(*tls);
    material = raft::NodeTls::load_or_mint_auto(
        data_dir + "/tls", node_id ? fmt::format("kelbrant-node-{}", *node_id) : "kelbrant-node",
        raft::default_sans(own_host(*this), sans), automatic.accept_first);
  }
  if (!material) return fail(error(material.error().message()));
  return std::move(*material);
}

Result<> ClusterConfig::check_peers_allowed() const {
  if (!has_gated_plaintext() || tls) return {};
  return fail(
      error("in plaintext, whoever reaches a node can pass for its peer and write past the access "
            "gate: start all nodes with --tls auto, or with --tls off if only they can reach the "
            "network between them"));
}

std::vector<std::string> ClusterConfig::host_names() const {
  std::vector<std::string> names = sans;
  if (const auto host = own_host(*this)) names.push_back(*host);
  std::array<char, HOST_NAME_MAX + 1> machine{};
  if (::gethostname(machine.data(), HOST_NAME_MAX) == 0) names.emplace_back(machine.data());
  return names;
}

ClusterConfig ClusterConfig::with_https_peers() const {
  ClusterConfig config = *this;
  for (Peer& peer : config.peers) {
    std::string_view rest = peer.address;
    if (rest.starts_with("https://")) continue;
    if (rest.starts_with("http://")) rest.remove_prefix(7);
    peer.address = fmt::format("https://{}", rest);
  }
  return config;
}

}  // namespace kelbrant::node
