#include "authz/proofs/delegation.h"

#include "authz/testing/tokens.h"
#include "base/testing/test.h"

namespace kelbrant::authz {
namespace {

// The expected size and CID come from stock CBOR and Ed25519 libraries.
TEST(Delegation, HasTheBytesAndTheNameThatAllAgreeOn) {
  const Bytes grant = Grant{.from = 1, .to = 2}.sign();
  EXPECT_EQ(grant.size(), 324);
  EXPECT_EQ(delegation_cid(grant).to_text(),
            "bafyreidk2vwtheopohfoxhvg27mucu3q3s7yqlib4eoeh6a7tcaqfk2w34");
}

}  // namespace
}  // namespace kelbrant::authz
