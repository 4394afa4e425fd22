#include "authz/proofs/invocation.h"

#include <utility>

#include <fmt/format.h>

#include "authz/invalid.h"

namespace kelbrant::authz {

Result<Invocation> Invocation::decode(ByteView bytes) {
  return from_envelope(TRY(Envelope::decode(bytes)));
}

Result<Invocation> Invocation::from_envelope(const Envelope& envelope) {
  const FieldReader fields(envelope.fields);
  // Any audience is accepted, but it must be a valid DID.
  if (fields.find("aud")) TRY(fields.did("aud"));
  Command command = TRY(Command::parse(*TRY(fields.require<std::string>("cmd"))));
  const Cbor::List& links = *TRY(fields.require<Cbor::List>("prf"));
  if (links.size() > kMaxProofs) {
    return invalid(fmt::format("`prf` has more than {} links", kMaxProofs));
  }
  std::vector<Cid> proofs;
  for (const Cbor& link : links) {
    const auto* cid = link.get_if<Cid>();
    if (!cid) return invalid("`prf` holds something other than links");
    proofs.push_back(*cid);
  }
  TRY(fields.optional<Cid>("cause"));
  TRY(fields.seconds("iat"));
  TRY(fields.optional<Cbor::Map>("meta"));
  TRY(fields.require<Cbor::ByteString>("nonce"));
  const KelbrantDid subject = TRY(fields.did("sub"));
  const auto* arguments = TRY(fields.require<Cbor::Map>("arg"));
  const std::optional<uint64_t> expires_s = TRY(fields.seconds("exp"));
  return Invocation{.issuer = envelope.issuer,
                    .subject = subject,
                    .command = std::move(command),
                    .arguments = Cbor(*arguments),
                    .proofs = std::move(proofs),
                    .expires_s = expires_s};
}

const std::string* Invocation::string_argument(std::string_view name) const {
  const Cbor* const argument = arguments.get_if<Cbor::Map>()->find(name);
  return argument ? argument->get_if<std::string>() : nullptr;
}

}  // namespace kelbrant::authz
