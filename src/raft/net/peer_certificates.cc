#include "raft/net/peer_certificates.h"

#include <algorithm>

#include "edge/certificates.h"
#include "raft/net/node_tls.h"

namespace kelbrant::raft {

bool PeerCertificates::knows(const edge::Peer& caller) {
  if (!caller.verified || caller.certificates.empty()) return false;
  const uint64_t version = peers_->version();
  if (known_.contains(caller, version)) return true;
  const edge::Certificate certificate = edge::parse_certificate(caller.certificates[0]);
  const bool is_peer =
      certificate && std::ranges::any_of(peers_->all(), [&](const auto& entry) {
        const auto& [node, address] = entry;
        const auto place = host_port(address);
        return node != self_ && place && edge::is_for_host(certificate.get(), place->host);
      });
  if (is_peer) known_.add(caller, version);
  return is_peer;
}

}  // namespace kelbrant::raft
