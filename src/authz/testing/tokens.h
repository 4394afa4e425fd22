// Makes signed delegations and invocations for tests.

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "authz/proofs/delegation.h"
#include "authz/proofs/invocation.h"

namespace kelbrant::authz {

// The key whose seed consists of this byte, repeated.
Ed25519SigningKey key_of(uint8_t seed);
KelbrantDid did_of(uint8_t seed);

// A delegation, with defaults that suit most tests. `from` and `to` are seeds of `key_of`.
struct Grant {
  Bytes sign() const;

  uint8_t from = 0;
  uint8_t to = 0;
  std::optional<KelbrantDid> subject = KelbrantDid::of_group("alpha");
  std::string command = "/memory";
  Policy policy;
  std::optional<uint64_t> expires_s;
  Nonce nonce = {};
  std::optional<Origin> earned_with = {};
};

// An invocation. `proofs` are its signed delegations, the custodian's first.
struct Asking {
  Bytes sign() const;

  // The same with changed fields; null removes one.
  Bytes sign_with(std::vector<std::pair<std::string, std::optional<Cbor>>> changes) const;

  uint8_t by = 0;
  std::string command = "/memory/search";
  std::vector<Bytes> proofs;
  KelbrantDid subject = KelbrantDid::of_group("alpha");
  Cbor::Map arguments;
  std::optional<uint64_t> expires_s;
};

}  // namespace kelbrant::authz
