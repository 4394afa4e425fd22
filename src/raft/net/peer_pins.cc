#include "raft/net/peer_pins.h"

#include <algorithm>
#include <csignal>
#include <utility>
#include <vector>

#include <fmt/core.h>
#include <openssl/err.h>
#include <openssl/x509_vfy.h>

#include "base/files/file.h"
#include "base/log.h"
#include "edge/certificates.h"
#include "raft/net/certificate_probe.h"

namespace kelbrant::raft {
namespace {

using std::chrono::steady_clock;

void free_references(STACK_OF(X509) * certificates) { sk_X509_free(certificates); }

// OpenSSL writes to sockets without `MSG_NOSIGNAL`, so a lost connection would raise this signal.
void ignore_broken_pipes() {
  sigset_t signals;
  sigemptyset(&signals);
  sigaddset(&signals, SIGPIPE);
  pthread_sigmask(SIG_BLOCK, &signals, nullptr);
}

// Whether one of the roots, all of them in one PEM text, has issued the caller's certificate.
bool verifies(const edge::Peer& caller, const std::string& trusted_roots) {
  const edge::Owned<X509_STORE, X509_STORE_free> roots(X509_STORE_new());
  for (const auto& root : edge::read_certificates(trusted_roots)) {
    X509_STORE_add_cert(roots.get(), root.get());
  }
  std::vector<edge::Certificate> chain;
  const edge::Owned<STACK_OF(X509), free_references> issuers(sk_X509_new_null());
  for (const Bytes& der : caller.certificates) {
    chain.push_back(edge::parse_certificate(der));
    if (!chain.back()) return false;
    sk_X509_push(issuers.get(), chain.back().get());
  }
  const edge::Owned<X509_STORE_CTX, X509_STORE_CTX_free> check(X509_STORE_CTX_new());
  X509_STORE_CTX_init(check.get(), roots.get(), chain[0].get(), issuers.get());
  // What was pinned is trusted, whether or not it is a root.
  X509_STORE_CTX_set_flags(check.get(), X509_V_FLAG_PARTIAL_CHAIN);
  const bool verified = X509_verify_cert(check.get()) == 1;
  ERR_clear_error();
  return verified;
}

}  // namespace

PeerPins::PeerPins(Pinned where, NodeId self, std::shared_ptr<const PeerDirectory> peers)
    : where_(std::move(where)), self_(self), peers_(std::move(peers)) {
  {
    MutexLock lock(mutex_);
    search_for_all();
  }
  watcher_.emplace("tls-pins", [this] {
    look_for_changes();
    return kRetryInterval;
  });
}

PeerPins::~PeerPins() {
  stop_.request_stop();
  watcher_.reset();
  std::map<std::string, Search> searches;
  {
    MutexLock lock(mutex_);
    searches.swap(searches_);
  }
}

std::optional<Outcome<std::string>> PeerPins::root(const HostPort& peer) {
  const MutexLock lock(mutex_);
  return search_for(peer).outcome;
}

// Starts a search unless the pin is known, or the last one has just failed.
PeerPins::Search& PeerPins::search_for(const HostPort& peer) {
  Search& search = searches_[peer.label()];
  const bool found = search.outcome && search.outcome->has_value();
  if (found || search.running || steady_clock::now() < search.again_at) return search;
  search.running = true;
  search.thread = Thread("tls-pin", [this, peer] {
    ignore_broken_pipes();
    Outcome<std::string> outcome = find(peer);
    MutexLock lock(mutex_);
    const auto own = searches_.find(peer.label());
    if (own == searches_.end()) return;
    own->second.outcome = std::move(outcome);
    own->second.running = false;
    own->second.again_at = steady_clock::now() + kRetryInterval;
  });
  return search;
}

void PeerPins::search_for_all() {
  for (const auto& [node, address] : peers_->all()) {
    const auto peer = host_port(address);
    if (node != self_ && peer) search_for(*peer);
  }
}

void PeerPins::look_for_changes() {
  const auto in_use = [&] {
    MutexLock lock(mutex_);
    return known_roots();
  }();
  for (const auto& [peer, root] : in_use) {
    const IoResult<Bytes> stored = FileSystem::real().read_file(path_of(peer), kMaxPemSize);
    // Any other failure says nothing of the pin: the node may have run out of descriptors.
    if (stored ? *stored == root : !stored.error().is_not_found()) continue;
    MutexLock lock(mutex_);
    searches_[peer.label()].outcome.reset();
    ++version_;
    search_for(peer);
  }
}

std::string PeerPins::path_of(const HostPort& peer) const {
  return where_.pin_dir + '/' + pin_file_name(peer);
}

Outcome<std::string> PeerPins::find(const HostPort& peer) const {
  const std::string path = path_of(peer);
  const IoResult<FileInfo> pinned = FileSystem::real().stat(path);
  if (pinned || !pinned.error().is_not_found()) {
    std::string pem = TRY(read_pem_file(path));
    // With no root at all, the system's own would be trusted.
    if (edge::read_certificates(pem).empty()) {
      return fail(Failure{fmt::format("tls: read {}: it holds no certificate", path)});
    }
    return pem;
  }
  if (!where_.accept_first) {
    return fail(Failure{fmt::format(
        "tls: no pinned certificate for peer {}; start with --tls-accept-first to pin it on first "
        "join, or pre-place its CA PEM at {}",
        peer.label(), path)});
  }

  const auto chain = TRY(fetch_presented_chain(peer, kFetchTimeout, stop_.get_token()));
  const X509* const root = chain.back().get();
  std::string pem = edge::pem_of(root);
  TRY(write_pem_file(path, pem, 0644));
  log_line("kelbrant tls: pinned {} on first use — root fingerprint sha256 {} (pin: {})",
           peer.label(), sha256_fingerprint(edge::der_of(root)), path);
  return pem;
}

bool PeerPins::knows(const edge::Peer& caller) {
  if (caller.certificates.empty()) return false;
  const uint64_t version = known_now();
  if (known_callers_.contains(caller, version)) return true;
  std::string roots;
  {
    MutexLock lock(mutex_);
    for (const auto& [peer, root] : known_roots()) roots += root + '\n';
  }
  if (verifies(caller, roots)) {
    known_callers_.add(caller, version);
    return true;
  }
  MutexLock lock(mutex_);
  search_for_all();
  return false;
}

// Of all other nodes in the directory.
std::vector<std::pair<HostPort, std::string>> PeerPins::known_roots() const {
  std::vector<std::pair<HostPort, std::string>> roots;
  for (const auto& [node, address] : peers_->all()) {
    const auto peer = host_port(address);
    if (node == self_ || !peer) continue;
    const auto search = searches_.find(peer->label());
    if (search == searches_.end() || !search->second.outcome || !*search->second.outcome) continue;
    roots.emplace_back(*peer, **search->second.outcome);
  }
  return roots;
}

std::string pin_file_name(const HostPort& peer) {
  std::string name;
  for (const char c : peer.host) {
    const bool is_plain = (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') ||
                          (c >= '0' && c <= '9') || c == '-' || c == '.';
    const bool continues_character = (c & 0xc0) == 0x80;
    if (!continues_character) name += is_plain ? c : '_';
  }
  return fmt::format("{}_{}.pem", name, peer.port);
}

}  // namespace kelbrant::raft
