// Keeps the keys by which others prove that they hold a document. In a cluster they are sealed
// under its key ring, so that every node can check such proofs. A node without one has a single
// key.

#include <algorithm>

#include "authz/keys/meta_keyring_sealer.h"
#include "base/text/hex.h"
#include "meta/meta_group.h"
#include "meta/meta_keyring.h"
#include "node/bring_up.h"
#include "settings/startup.h"

namespace kelbrant::node {
namespace {

ConfigResult<Blake3Key> sealing_key() {
  constexpr std::string_view kBuiltIn = "kelbrant built-in document key 1";
  const std::string digits = settings::startup_text("authz.doc_seal_key");
  const auto bytes = digits.empty() ? Bytes(kBuiltIn) : from_hex(digits);
  Blake3Key key;
  if (!bytes || bytes->size() != key.size()) {
    return fail(ConfigError("KELBRANT_DOC_SEAL_KEY must be 64 hexadecimal digits"));
  }
  std::ranges::copy(*bytes, key.begin());
  return key;
}

StartResult<> offer_document_sealer(Node& node) {
  std::shared_ptr<const authz::KDocSealer> sealer;
  if (const auto meta = node.handles.find<meta::MetaGroup>()) {
    sealer = std::make_shared<const authz::MetaKeyringSealer>(
        std::make_shared<const meta::MetaKeyring>(meta->store));
  } else {
    sealer = std::make_shared<const authz::NodeKeySealer>(TRY(sealing_key()));
  }
  node.handles.add(std::move(sealer));
  return {};
}

}  // namespace

StepFile document_sealer_step() {
  return {Step::kMemoryService, Runs::kEverywhere, offer_document_sealer};
}

}  // namespace kelbrant::node
