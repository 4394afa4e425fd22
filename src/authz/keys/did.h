// Identities in tokens (DIDs): the holder of a key (an agent, an operator, the custodian), a group,
// or a document. Groups and documents have no keys; the custodian signs for them.

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "authz/keys/ed25519.h"
#include "base/result.h"
#include "storage/ids.h"

namespace kelbrant::authz {

class KelbrantDid {
 public:
  enum class Kind : uint8_t { kKey, kGroup, kContent };

  static KelbrantDid of_key(const Ed25519PublicKey& key) { return {Kind::kKey, key, 0}; }
  static KelbrantDid of_group(uint64_t id) { return {Kind::kGroup, {}, id}; }
  static KelbrantDid of_group(std::string_view name) {
    return of_group(storage::AclTag::group_for(name).id);
  }
  static KelbrantDid of_content(uint64_t id) { return {Kind::kContent, {}, id}; }

  // The subject of rights over the whole cluster, such as /admin, which many may hold.
  static KelbrantDid of_cluster() { return of_group(uint64_t{0}); }

  // "did:key:z6Mk...", "did:kelbrant:group:7" or "did:kelbrant:content:7".
  static Result<KelbrantDid> parse(std::string_view text);
  std::string to_text() const;

  Kind kind() const { return kind_; }

  // Null for groups and documents.
  const Ed25519PublicKey* key() const { return kind_ == Kind::kKey ? &key_ : nullptr; }

  // The access tag on the records of the group or document; nothing for a key.
  std::optional<storage::AclTag> acl_tag() const;

  bool operator==(const KelbrantDid&) const = default;

 private:
  KelbrantDid(Kind kind, const Ed25519PublicKey& key, uint64_t id)
      : kind_(kind), key_(key), id_(id) {}

  Kind kind_;
  Ed25519PublicKey key_;
  uint64_t id_;
};

}  // namespace kelbrant::authz
