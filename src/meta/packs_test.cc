#include "meta/packs.h"

#include <limits>

#include "meta/testing/test_state.h"

namespace kelbrant::meta {
namespace {

using Cmd = pb::MetaCommand::Cmd;
using pb::PackState;

const pb::MetaReply kAck = pb::MetaReply::ack({});

pb::MetaReply conflict(uint64_t scope, Bytes requested, Bytes existing) {
  return pb::MetaReply::pack_conflict({scope, std::move(requested), std::move(existing)});
}

class PacksTest : public testing::Test {
 protected:
  pb::MetaReply reserve(const Bytes& cid, uint64_t scope) {
    return state_.apply(
        &Cmd::set_reserve_pack_install,
        {pb::InstalledPack{cid, scope, PackState::kStaging}, pb::PackScopeBinding{scope, cid}});
  }
  pb::MetaReply put(const pb::InstalledPack& pack) {
    return state_.apply(&Cmd::set_put_installed_pack, {pack});
  }
  pb::MetaReply mount(const std::string& group, const Bytes& cid) {
    return state_.apply(&Cmd::set_put_pack_mount, {pb::PackMount{group, cid}});
  }
  pb::InstalledPack install(const Bytes& cid, uint64_t scope) {
    reserve(cid, scope);
    put({cid, scope, PackState::kInstalling});
    put({cid, scope, PackState::kReady});
    return state_.read(read_installed_pack, cid).value();
  }

  TestState state_;
};

TEST_F(PacksTest, AScopeFollowsFromThePack) {
  const Bytes cid = hex_bytes("01551e20") + Bytes(32, '\0');
  constexpr uint64_t kFirst = 0x87db726ca1efe9ff;
  EXPECT_EQ(state_.read(first_available_scope, cid), kFirst);
  reserve(cid, kFirst);
  EXPECT_EQ(state_.read(first_available_scope, cid), kFirst);

  TestState other;
  other.apply(&Cmd::set_reserve_pack_install, {pb::InstalledPack{"x", kFirst, PackState::kStaging},
                                               pb::PackScopeBinding{kFirst, "x"}});
  EXPECT_NE(other.read(first_available_scope, cid), kFirst);
}

TEST_F(PacksTest, AReservationCanBeRepeatedButNotTaken) {
  EXPECT_EQ(reserve("a", 1), kAck);
  const auto rows = state_.rows();
  EXPECT_EQ(reserve("a", 1), kAck);
  EXPECT_EQ(reserve("b", 1), conflict(1, "b", "a"));
  EXPECT_EQ(reserve("a", 2), conflict(2, "a", "a"));
  EXPECT_EQ(state_.rows(), rows);
}

TEST_F(PacksTest, AnInstallGoesForward) {
  const pb::MetaReply refused = conflict(1, "a", "a");
  EXPECT_EQ(put({"a", 1, PackState::kInstalling}), conflict(1, "a", ""));
  reserve("a", 1);
  EXPECT_EQ(put({"a", 1, PackState::kReady}), refused);
  pb::InstalledPack pack{"a", 1, PackState::kInstalling};
  pack.installed_through_ordinal = 5;
  pack.error_code = "slow";
  EXPECT_EQ(put(pack), kAck);
  pack.installed_through_ordinal = 4;
  EXPECT_EQ(put(pack), refused);
  pack.installed_through_ordinal = 6;
  pack.state = PackState::kReady;
  EXPECT_EQ(put(pack), kAck);
  EXPECT_EQ(put(pack), kAck);
  pack.installed_at_us = 1;
  EXPECT_EQ(put(pack), refused);
}

TEST_F(PacksTest, OnlyAPackThatNobodyMountsIsDeleted) {
  const pb::InstalledPack ready = install("a", 1);
  pb::InstalledPack deleting = ready;
  deleting.state = PackState::kDeleting;
  const auto claim = [&] { return state_.apply(&Cmd::set_claim_pack_deletion, {deleting, ready}); };

  EXPECT_EQ(state_.apply(&Cmd::set_claim_pack_deletion, {deleting}), conflict(0, "", ""));
  EXPECT_EQ(mount("g", "a"), kAck);
  EXPECT_EQ(claim(), conflict(1, "a", "a"));
  EXPECT_EQ(state_.apply(&Cmd::set_delete_pack_mount, {"g", "a"}), kAck);
  EXPECT_EQ(mount("g", "aa"), kAck);  // which is another pack
  EXPECT_EQ(claim(), kAck);
  EXPECT_EQ(claim(), kAck);
  EXPECT_EQ(mount("g", "a"), conflict(0, "a", "a"));
}

// Even if several nodes mount at the same time.
TEST_F(PacksTest, AGroupMountsNoMoreThanASearchCanTake) {
  for (size_t i = 0; i < kMaxMounts; ++i) EXPECT_EQ(mount("g", std::to_string(i)), kAck);
  EXPECT_EQ(mount("g", "more"), conflict(0, "more", ""));
  EXPECT_EQ(mount("g", "7"), kAck);  // again
  EXPECT_EQ(mount("h", "more"), kAck);
}

TEST_F(PacksTest, AMountIsReplacedOnlyAsExpected) {
  const pb::PackMount from{"g", "a", 1, true, 0.5};
  const pb::PackMount to{"g", "b", 2, true, 1};
  const pb::ReplacePackMount good{from, to, install("a", 1), install("b", 2)};
  state_.apply(&Cmd::set_put_pack_mount, {from});
  const auto rows = state_.rows();

  std::vector<pb::ReplacePackMount> bad(6, good);
  bad[0].expected_mount->trust_weight = 0.25;
  bad[1].replacement_mount->trust_weight = 1.5;
  bad[2].replacement_mount->trust_weight = std::numeric_limits<float>::quiet_NaN();
  bad[3].replacement_mount->group_id = "h";
  bad[4].expected_target_pack->title = "another";
  bad[5].replacement_mount = from;
  for (const auto& command : bad) {
    EXPECT_EQ(state_.apply(&Cmd::set_replace_pack_mount, command), conflict(2, "b", "a"));
  }
  EXPECT_EQ(state_.rows(), rows);
  EXPECT_EQ(state_.apply(&Cmd::set_replace_pack_mount, good), kAck);
  EXPECT_EQ(state_.read(read_pack_mount, "g", "a"), std::nullopt);
  EXPECT_EQ(state_.read(read_pack_mount, "g", "b"), to);
}

TEST_F(PacksTest, AGroupWhoseIdIsTooLongCannotMount) {
  const std::string group(kMaxMountGroupSize + 1, 'g');
  const pb::MetaReply refused = conflict(0, "", "");
  EXPECT_EQ(mount(group, "a"), refused);
  EXPECT_EQ(state_.apply(&Cmd::set_delete_pack_mount, {group, "a"}), refused);
  EXPECT_EQ(mount(group.substr(1), "a"), kAck);
  Txn txn = state_.store->begin();
  EXPECT_EQ(error_text(read_pack_mount(txn, state_.store, group, "a")),
            "invalid arguments: pack mount group_id exceeds u16 key length");
}

TEST_F(PacksTest, ListingsComeInPages) {
  EXPECT_EQ(state_.read(last_installed_pack_cid), std::nullopt);
  for (const char* cid : {"a", "b", "c"}) {
    reserve(cid, *cid);
    mount("g", cid);
    mount("gg", cid);
  }
  EXPECT_EQ(state_.read(last_installed_pack_cid), "c");
  const auto packs = [&](std::optional<ByteView> after, ByteView through, size_t size) {
    const auto page = state_.read(list_installed_packs_page_through, after, through, size);
    std::string cids;
    for (const auto& pack : page.packs) cids += pack.pack_cid;
    return cids + (page.done ? "." : "");
  };
  EXPECT_EQ(packs({}, "c", 0), "a");
  EXPECT_EQ(packs({}, "b", 2), "ab.");
  EXPECT_EQ(packs("a", "c", 9), "bc.");
  EXPECT_EQ(packs("c", "b", 9), ".");

  const auto mounts = [&](std::optional<ByteView> after, size_t size) {
    const auto page = state_.read(read_group_mounts_page, "g", after, size);
    std::string cids;
    for (const auto& mount : page.mounts) cids += mount.pack_cid;
    return cids + (page.done ? "." : "");
  };
  EXPECT_EQ(mounts({}, 0), "a");
  EXPECT_EQ(mounts("a", 2), "bc.");

  // A damaged row fails the listing, and can still be looked at.
  const auto damaged = m_state_key(StateTag::kPackMount, uint16_t{1}, ByteView("g"), ByteView("b"));
  state_.store.put(storage::Cf::kMState, damaged, "\xff");
  Txn txn = state_.store->begin();
  EXPECT_FALSE(read_group_mounts_page(txn, state_.store, "g", {}, 9));
  const auto raw = must(read_group_mount_raw_rows_page(txn, state_.store, "g", {}, 9));
  ASSERT_EQ(raw.rows.size(), 3);
  EXPECT_EQ(raw.rows[1].cid + raw.rows[1].value, "b\xff");
}

}  // namespace
}  // namespace kelbrant::meta
