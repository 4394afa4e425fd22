#include "authz/keys/meta_keyring_sealer.h"

#include <map>

#include "base/testing/test.h"

namespace kelbrant::authz {
namespace {

struct Ring final : raft::InternalRpcKeyring {
  std::map<uint32_t, Blake3Key> keys;
  uint32_t active = 0;

  void rotate_to(uint32_t id) {
    keys[id] = {static_cast<uint8_t>(id), 7};
    active = id;
  }
  std::optional<raft::KeyringKey> active_key() const override {
    if (!keys.contains(active)) return std::nullopt;
    return raft::KeyringKey{active, keys.at(active)};
  }
  std::optional<Blake3Key> key_by_id(uint32_t id) const override {
    return keys.contains(id) ? std::optional(keys.at(id)) : std::nullopt;
  }
};

class MetaKeyringSealerTest : public testing::Test {
 protected:
  const std::shared_ptr<Ring> ring_ = std::make_shared<Ring>();
  const MetaKeyringSealer sealer_{ring_};
  const KDoc k_doc_ = {1, 2, 3};
};

TEST_F(MetaKeyringSealerTest, SealsNothingWithoutAKey) {
  EXPECT_EQ(sealer_.seal_secret("secret"), std::nullopt);
  EXPECT_EQ(sealer_.seal(k_doc_), std::nullopt);
}

TEST_F(MetaKeyringSealerTest, ReadsWhatOlderKeysHaveSealed) {
  ring_->rotate_to(1);
  const Bytes old_secret = sealer_.seal_secret("secret").value();
  const Bytes old_key = sealer_.seal(k_doc_).value();
  ring_->rotate_to(0x0203);
  const Bytes secret = sealer_.seal_secret("").value();
  const Bytes key = sealer_.seal(k_doc_).value();

  EXPECT_EQ(old_secret.size(), 31 + 6u);
  EXPECT_EQ(secret.size(), 31u);
  EXPECT_EQ(key.size(), 51u);
  EXPECT_EQ(secret.substr(0, 3), "\x01\x02\x03");
  EXPECT_EQ(key.substr(0, 3), "\x01\x02\x03");
  EXPECT_EQ(sealer_.unseal_secret(old_secret), "secret");
  EXPECT_EQ(sealer_.unseal_secret(secret), "");
  EXPECT_EQ(sealer_.unseal(old_key), k_doc_);
  EXPECT_EQ(sealer_.unseal(key), k_doc_);

  ring_->keys.erase(1);
  EXPECT_EQ(sealer_.unseal_secret(old_secret), std::nullopt);
  EXPECT_EQ(sealer_.unseal(old_key), std::nullopt);
}

TEST_F(MetaKeyringSealerTest, NeverSealsTwiceAlike) {
  ring_->rotate_to(1);
  EXPECT_NE(sealer_.seal_secret("secret"), sealer_.seal_secret("secret"));
  EXPECT_NE(sealer_.seal(k_doc_), sealer_.seal(k_doc_));
}

TEST_F(MetaKeyringSealerTest, RefusesSecretsThatWereAltered) {
  ring_->rotate_to(1);
  const Bytes sealed = sealer_.seal_secret("secret").value();
  for (size_t i = 0; i < sealed.size(); ++i) {
    Bytes altered = sealed;
    altered[i] ^= 1;
    EXPECT_EQ(sealer_.unseal_secret(altered), std::nullopt) << "byte " << i;
    EXPECT_EQ(sealer_.unseal_secret(sealed.substr(0, i)), std::nullopt) << i << " bytes";
  }
  EXPECT_EQ(sealer_.unseal_secret(sealed + '\0'), std::nullopt);

  const Bytes key = sealer_.seal(k_doc_).value();
  EXPECT_EQ(sealer_.unseal(key.substr(1)), std::nullopt);
  EXPECT_EQ(sealer_.unseal(key + '\0'), std::nullopt);
  EXPECT_EQ(sealer_.unseal('\2' + key.substr(1)), std::nullopt);
}

}  // namespace
}  // namespace kelbrant::authz
