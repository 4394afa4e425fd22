// Certificate pinning: a node in auto TLS trusts one root certificate for each peer's address. The
// operator puts it in the pin directory, or the node takes the one that the peer presents on first
// contact, if it may. The node itself never replaces a pin. One that the operator replaces or
// deletes is dropped a second later, to readmit a peer that has lost its certificate.
//
// Reading and fetching are done in the background, for each peer separately, so that one that does
// not answer delays no other. Any thread may ask.

#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <utility>
#include <vector>

#include "base/threads/mutex.h"
#include "base/threads/periodic_thread.h"
#include "base/threads/thread.h"
#include "edge/call.h"
#include "raft/net/node_tls.h"
#include "raft/net/peer_certificates.h"
#include "raft/net/peer_directory.h"

namespace kelbrant::raft {

class PeerPins {
 public:
  static constexpr std::chrono::seconds kFetchTimeout{5};
  static constexpr std::chrono::seconds kRetryInterval{1};

  // Begins to look for the pins of all other nodes in the directory.
  PeerPins(Pinned where, NodeId self, std::shared_ptr<const PeerDirectory> peers);
  ~PeerPins();

  // The pinned root in PEM, or why there is none. Nothing before the first search for it has ended.
  std::optional<Outcome<std::string>> root(const HostPort& peer);

  // Whether the caller has shown a certificate that the pinned root of some other node in the
  // directory has issued. It never waits. After a refusal the pins that are lacking are looked for,
  // but what a caller itself shows is never pinned.
  bool knows(const edge::Peer& caller);

  // Moves whenever a pin that was in use is found replaced or deleted.
  uint64_t version() const { return version_; }

  std::string path_of(const HostPort& peer) const;

 private:
  struct Search {
    std::optional<Outcome<std::string>> outcome;
    bool running = false;
    std::chrono::steady_clock::time_point again_at = {};
    Thread thread;
  };

  Search& search_for(const HostPort& peer) REQUIRES(mutex_);
  void search_for_all() REQUIRES(mutex_);
  Outcome<std::string> find(const HostPort& peer) const;
  std::vector<std::pair<HostPort, std::string>> known_roots() const REQUIRES(mutex_);
  uint64_t known_now() const { return peers_->version() + version_; }
  void look_for_changes();

  const Pinned where_;
  const NodeId self_;
  const std::shared_ptr<const PeerDirectory> peers_;
  std::stop_source stop_;

  Mutex mutex_;
  std::map<std::string, Search> searches_ GUARDED_BY(mutex_);  // by the peer's label
  std::atomic<uint64_t> version_ = 1;
  KnownCallers known_callers_;  // for `known_now`

  std::optional<PeriodicThread> watcher_;
};

// "fe80__1_7443.pem"
std::string pin_file_name(const HostPort& peer);

}  // namespace kelbrant::raft
