// The certificate that a node shows to clients and to its peers. In auto mode the node mints it,
// with a CA of its own, and keeps both in its data directory; in manual mode the operator supplies
// it. Material is read or created at the start, and does not change while the node runs.

#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

#include <sys/types.h>

#include "base/bytes.h"
#include "edge/server.h"
#include "raft/error.h"
#include "wire/client/channel.h"

namespace kelbrant::raft {

// How the node verifies the peers that it dials.
struct NotConfigured {};  // it cannot
struct CaPem {
  std::string pem;
};
struct Pinned {
  std::string pin_dir;        // one root certificate for each peer
  bool accept_first = false;  // pin the root of an unknown peer on first contact
};
using PeerTrust = std::variant<NotConfigured, CaPem, Pinned>;

struct NodeTls {
  // Reads the material in `dir`, or mints it if any of it is missing. A certificate that lacks one
  // of the names is replaced by one that has it too, from the same CA.
  static Outcome<std::shared_ptr<const NodeTls>> load_or_mint_auto(
      const std::string& dir, const std::string& node_name, const std::vector<std::string>& sans,
      bool accept_first);

  static Outcome<std::shared_ptr<const NodeTls>> from_files(const std::string& cert,
                                                            const std::string& key,
                                                            const std::optional<std::string>& ca);

  // With an operator's CA, every caller must show a certificate that it has issued. In auto mode
  // callers are asked for one, by which nodes know each other; clients need none.
  edge::TlsConfig server_config() const;

  // For calls to a peer. The roots are PEM text with at least one certificate.
  wire::ClientTls client_config(std::string trusted_roots) const;

  // Of the CA's certificate; nothing if there is none that can be read.
  std::optional<std::string> ca_fingerprint() const;

  std::string cert_chain_pem;
  std::string key_pem;
  std::optional<std::string> ca_pem;
  PeerTrust peer_trust;
};

// The names a node's certificate is for: the loopback ones, its host and the extra ones, each once.
std::vector<std::string> default_sans(const std::optional<std::string>& host,
                                      const std::vector<std::string>& extra);

struct HostPort {
  std::string host;  // an IPv6 address without its brackets
  uint16_t port = 0;

  // "10.0.0.7:7000" or "fe80::1:7443", as messages name a peer.
  std::string label() const;
  // "[fe80::1]:7443", as it is dialled.
  std::string target() const;

  bool operator==(const HostPort&) const = default;
};

// From "https://host:port/", with or without scheme and slash.
Outcome<HostPort> host_port(std::string_view address);

inline constexpr uint64_t kMaxPemSize = 1 << 20;

// The PEM files of a TLS directory. A file is replaced in one durable step, so that no crash leaves
// half a key, and is never readable to more than `mode` says.
Outcome<std::string> read_pem_file(const std::string& path);
Outcome<> write_pem_file(const std::string& path, const std::string& text, mode_t mode);

// "ab:cd:..." of the 32 bytes.
std::string sha256_fingerprint(ByteView der);

}  // namespace kelbrant::raft
