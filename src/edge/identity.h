// Certificates that the program makes for itself: for a node that is given none, and for tests.

#pragma once

#include <expected>
#include <span>
#include <string>

namespace kelbrant::edge {

struct MintedIdentity {
  std::string ca_cert_pem;
  std::string ca_key_pem;
  std::string node_cert_pem;
  std::string node_key_pem;
};

// A new CA, and a certificate that it has issued for these IP addresses and DNS names. Both have
// keys of their own (ECDSA P-256) and do not expire. Fails with the reason of the TLS library.
std::expected<MintedIdentity, std::string> mint_identity(const std::string& ca_name,
                                                         const std::string& node_name,
                                                         std::span<const std::string> sans);

// A certificate to replace the node's, for these names too: from the same CA, for the same key.
// Fails if the CA's key is another one's, or did not sign the node's.
std::expected<std::string, std::string> reissue_certificate(const MintedIdentity& identity,
                                                            const std::string& node_name,
                                                            std::span<const std::string> sans);

}  // namespace kelbrant::edge
