#include "authz/testing/tokens.h"

#include <algorithm>
#include <array>

namespace kelbrant::authz {

Ed25519SigningKey key_of(uint8_t seed) {
  std::array<uint8_t, 32> bytes;
  bytes.fill(seed);
  return Ed25519SigningKey::from_seed(bytes);
}

KelbrantDid did_of(uint8_t seed) { return KelbrantDid::of_key(key_of(seed).public_key()); }

Bytes Grant::sign() const {
  return build_delegation(key_of(from), did_of(to), subject, Command::of(command), policy, nonce,
                          expires_s, "", earned_with);
}

Bytes Asking::sign() const { return sign_with({}); }

Bytes Asking::sign_with(std::vector<std::pair<std::string, std::optional<Cbor>>> changes) const {
  Cbor::List links;
  for (const Bytes& proof : proofs) links.emplace_back(delegation_cid(proof));
  std::vector<Cbor::Entry> fields = {{"iss", did_of(by).to_text()},
                                     {"sub", subject.to_text()},
                                     {"aud", Cbor()},
                                     {"cmd", command},
                                     {"arg", arguments},
                                     {"prf", links},
                                     {"exp", expires_s ? Cbor(Cbor::Integer{*expires_s}) : Cbor()},
                                     {"nonce", Cbor::ByteString{Bytes(12, 'n')}}};
  for (auto& [name, value] : changes) {
    std::erase_if(fields, [&](const Cbor::Entry& field) { return field.first == name; });
    if (value) fields.emplace_back(name, std::move(*value));
  }
  return Envelope::seal(key_of(by), "ucan/inv@1.0.0-rc.1", Cbor::Map(std::move(fields)));
}

}  // namespace kelbrant::authz
