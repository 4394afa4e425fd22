// What puts a `TestNode` behind the real gate, and what its callers then need.

#pragma once

#include <memory>
#include <string>

#include "authz/proofs/delegation_store.h"
#include "authz/testing/tokens.h"
#include "authz/ucan_gate.h"
#include "service/testing/test_node.h"
#include "storage/testing/test_store.h"

namespace kelbrant::service {

// Seeds of their keys.
inline constexpr uint8_t kCustodian = 1, kOperator = 2, kAgent = 3;

struct Guard {
  storage::TestStore store;
  std::shared_ptr<const authz::DelegationStore> delegations =
      std::make_shared<authz::DelegationStore>(store.shared(),
                                               authz::key_of(kCustodian).public_key());
  std::shared_ptr<const edge::Gate> gate =
      std::make_shared<authz::UcanGate>(delegations, authz::key_of(kCustodian).public_key(),
                                        std::make_shared<authz::MetaRevocations>(store.shared()));
};

inline pb::DelegationEnvelope stored(const Bytes& grant) {
  return {authz::delegation_cid(grant).to_bytes(), grant};
}

inline Caller caller(const Bytes& invocation) {
  return {{std::string(authz::kInvocationKey), invocation}};
}

}  // namespace kelbrant::service
