#include "raft/net/node_tls.h"

#include <algorithm>

#include <fmt/ranges.h>
#include <openssl/sha.h>
#include <sys/stat.h>

#include "base/env.h"
#include "base/files/file.h"
#include "base/files/private_file.h"
#include "base/log.h"
#include "base/text/text.h"
#include "base/text/utf8.h"
#include "edge/certificates.h"
#include "edge/identity.h"

namespace kelbrant::raft {

Outcome<std::string> read_pem_file(const std::string& path) {
  const std::string reading = "tls: read " + path;
  Bytes text = TRY(in_context(reading, FileSystem::real().read_file(path, kMaxPemSize)));
  if (!is_utf8(text)) return fail(Failure{reading + ": it is not UTF-8 text"});
  return text;
}

Outcome<> write_pem_file(const std::string& path, const std::string& text, mode_t mode) {
  return in_context("tls: write " + path, replace_file_with_mode(path, text, mode));
}

namespace {

Failure minting_failure(std::string_view reason) {
  return Failure{fmt::format("tls: minting the node certificate failed: {}", reason)};
}

bool names_all(const std::string& cert_pem, const std::vector<std::string>& sans) {
  const auto certificates = edge::read_certificates(cert_pem);
  return !certificates.empty() && std::ranges::all_of(sans, [&](const std::string& name) {
    return edge::is_for_host(certificates[0].get(), name);
  });
}

// Whoever trusts the CA trusts the new certificate too.
Outcome<std::string> reissue(const std::string& dir, const std::string& node_name,
                             const std::vector<std::string>& sans) {
  edge::MintedIdentity present;
  present.ca_cert_pem = TRY(read_pem_file(dir + "/ca.crt"));
  present.ca_key_pem = TRY(read_pem_file(dir + "/ca.key"));
  present.node_cert_pem = TRY(read_pem_file(dir + "/node.crt"));
  present.node_key_pem = TRY(read_pem_file(dir + "/node.key"));
  const auto issued = edge::reissue_certificate(present, node_name, sans);
  if (!issued) return fail(minting_failure(issued.error()));
  TRY(write_pem_file(dir + "/node.crt", *issued, 0644));
  return *issued;
}

}  // namespace

Outcome<std::shared_ptr<const NodeTls>> NodeTls::load_or_mint_auto(
    const std::string& dir, const std::string& node_name, const std::vector<std::string>& sans,
    bool accept_first) {
  const std::string pin_dir = dir + "/peers";
  const std::string ca_cert = dir + "/ca.crt", ca_key = dir + "/ca.key";
  const std::string node_cert = dir + "/node.crt", node_key = dir + "/node.key";
  FileSystem& files = FileSystem::real();
  TRY(in_context("tls: create " + pin_dir, files.create_dirs(pin_dir)));
  bool is_complete = true;
  for (const std::string& path : {ca_cert, node_cert, node_key}) {
    const IoResult<FileInfo> found = files.stat(path);
    const bool is_missing = !found && found.error().is_not_found();
    // Peers have pinned the node's CA, so a failing disk is no reason to mint a new one.
    if (!is_missing) TRY(in_context("tls: read " + path, found));
    is_complete = is_complete && !is_missing;
  }
  if (!is_complete) {
    const auto minted =
        edge::mint_identity(fmt::format("kelbrant auto CA ({})", node_name), node_name, sans);
    if (!minted) return fail(minting_failure(minted.error()));
    // The old keys are removed first, and the node's new key is written last: without it, the next
    // start mints everything anew, and so never mixes old and new files after a crash.
    (void)files.remove(node_key);
    (void)files.remove(ca_key);
    TRY(in_context("tls: write " + dir, files.sync_dir(dir)));
    TRY(write_pem_file(ca_cert, minted->ca_cert_pem, 0644));
    TRY(write_pem_file(ca_key, minted->ca_key_pem, 0600));
    TRY(write_pem_file(node_cert, minted->node_cert_pem, 0644));
    TRY(write_pem_file(node_key, minted->node_key_pem, 0600));
  }
  std::string ca = TRY(read_pem_file(ca_cert));
  std::string cert = TRY(read_pem_file(node_cert));
  if (!names_all(cert, sans)) {
    // The operator may keep the CA's key elsewhere, or have put certificates of another one here.
    if (auto issued = reissue(dir, node_name, sans)) {
      cert = *std::move(issued);
    } else {
      log_line("kelbrant tls: {} does not name all of {}, and stays: {}", node_cert,
               fmt::join(sans, ", "), issued.error().message());
    }
  }
  return std::make_shared<const NodeTls>(cert + ca, TRY(read_pem_file(node_key)), ca,
                                         Pinned{pin_dir, accept_first});
}

Outcome<std::shared_ptr<const NodeTls>> NodeTls::from_files(const std::string& cert,
                                                            const std::string& key,
                                                            const std::optional<std::string>& ca) {
  NodeTls tls;
  tls.cert_chain_pem = TRY(read_pem_file(cert));
  tls.key_pem = TRY(read_pem_file(key));
  if (ca) {
    tls.ca_pem = TRY(read_pem_file(*ca));
    tls.peer_trust = CaPem{*tls.ca_pem};
  }
  return std::make_shared<const NodeTls>(std::move(tls));
}

edge::TlsConfig NodeTls::server_config() const {
  edge::TlsConfig config{.cert_chain_pem = cert_chain_pem,
                         .key_pem = key_pem,
                         .ask_client_cert = std::holds_alternative<Pinned>(peer_trust)};
  if (const auto* ca = std::get_if<CaPem>(&peer_trust)) config.client_ca_pem = ca->pem;
  return config;
}

wire::ClientTls NodeTls::client_config(std::string trusted_roots) const {
  return {.trusted_roots = std::move(trusted_roots),
          .certificate_chain = cert_chain_pem,
          .private_key = key_pem};
}

std::optional<std::string> NodeTls::ca_fingerprint() const {
  if (!ca_pem) return std::nullopt;
  const std::vector<edge::Certificate> certificates = edge::read_certificates(*ca_pem);
  if (certificates.empty()) return std::nullopt;
  return sha256_fingerprint(edge::der_of(certificates[0].get()));
}

std::vector<std::string> default_sans(const std::optional<std::string>& host,
                                      const std::vector<std::string>& extra) {
  std::vector<std::string> sans = {"localhost", "127.0.0.1", "::1"};
  const auto add = [&](const std::string& name) {
    if (!name.empty() && std::ranges::find(sans, name) == sans.end()) sans.push_back(name);
  };
  if (host) add(*host);
  for (const std::string& name : extra) add(name);
  return sans;
}

Outcome<HostPort> host_port(std::string_view address) {
  std::string_view rest = address;
  if (const size_t scheme = rest.find("://"); scheme != rest.npos) rest.remove_prefix(scheme + 3);
  while (rest.ends_with('/')) rest.remove_suffix(1);
  const bool bracketed = rest.starts_with('[');
  if (bracketed) rest.remove_prefix(1);
  const size_t end = bracketed ? rest.find("]:") : rest.rfind(':');
  if (end != rest.npos && end > 0) {
    const auto port = parse_decimal<uint16_t>(rest.substr(end + (bracketed ? 2 : 1)));
    if (port) return HostPort{std::string(rest.substr(0, end)), *port};
  }
  return fail(Failure{fmt::format("tls: peer address {} has no host:port", quoted_text(address))});
}

std::string HostPort::label() const { return fmt::format("{}:{}", host, port); }

std::string HostPort::target() const {
  return host.contains(':') ? fmt::format("[{}]:{}", host, port) : label();
}

std::string sha256_fingerprint(ByteView der) {
  unsigned char digest[SHA256_DIGEST_LENGTH];
  SHA256(reinterpret_cast<const unsigned char*>(der.data()), der.size(), digest);
  return fmt::format("{:02x}", fmt::join(digest, ":"));
}

}  // namespace kelbrant::raft
