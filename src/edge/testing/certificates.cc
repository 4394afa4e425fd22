#include "edge/testing/certificates.h"

#include "base/result.h"
#include "edge/identity.h"

namespace kelbrant::edge {

TestIdentity TestIdentity::mint(const std::string& ca_name) {
  const std::string sans[] = {"127.0.0.1"};
  const auto minted = mint_identity(ca_name, "node", sans);
  INVARIANT(minted, "test certificates can be minted");
  return {minted->ca_cert_pem, minted->node_cert_pem, minted->node_key_pem};
}

}  // namespace kelbrant::edge
