#include "raft/codec.h"

#include <limits>
#include <memory>

#include "base/testing/test.h"
#include "base/text/hex.h"
#include "raft/config.h"
#include "wire/codec.h"
#include "wire/pb/raft.h"

namespace kelbrant::raft {
namespace {

using core::ChangeKind;

// These bytes are stored, and sent between nodes of different versions, so they never change.
template <typename T>
void expect_frozen(const T& value, std::string_view hex) {
  const Bytes golden = hex_bytes(hex);
  EXPECT_EQ(to_hex(encode(value)), to_hex(golden));
  EXPECT_EQ(to_hex(encode(must(decode<T>(golden)))), to_hex(golden));
}

Entry change_entry(core::ConfChange change) {
  return {
      .term = 1, .index = 2, .change = std::make_shared<const core::ConfChange>(std::move(change))};
}

TEST(Codec, AVoteForNodeZeroIsNotNoVote) {
  expect_frozen(core::HardState{.term = 3, .vote = 0, .commit = 300}, "0803 1000 18ac02");
  expect_frozen(core::HardState{.term = 3, .commit = 300}, "0803 18ac02");
  expect_frozen(core::HardState{.term = 3, .doubt = 2}, "0803 2002");
}

TEST(Codec, ConfigurationsAndSnapshots) {
  expect_frozen(ConfState{{0, 1}, {2}, {0, 3}, {3}, 9, 4},
                "0a020001 120102 1a020003 220103 2801 3009 3804");
  const core::SnapshotMeta meta{{.voters = {1}, .index = 1}, 120, 2};
  expect_frozen(meta, "0a05 0a0101 3001 1078 1802");
  expect_frozen(core::Snapshot{meta, "id"}, "0a026964 120b 0a05 0a0101 3001 1078 1802");
}

TEST(Codec, AMembershipHasAllThatAConfigurationSays) {
  const std::pair<ConfState, std::string_view> cases[] = {
      {{.voters = {0, 1}, .learners = {5}, .index = 9, .term = 4},
       "0a04 0804 1809 1204 0a020001 1a00 1a020801 1a020805"},
      // Of the former voters, 2 stays on as a learner and 3 leaves.
      {{.voters = {0, 1},
        .learners = {5},
        .voters_outgoing = {1, 2, 3},
        .learners_next = {2},
        .index = 9,
        .term = 4},
       "0a04 0804 1809 1204 0a020001 1205 0a03010203 1a00 1a020801 1a020802 1a020805"},
  };
  for (const auto& [conf, hex] : cases) {
    const Bytes golden = hex_bytes(hex);
    EXPECT_EQ(to_hex(encode_membership(conf)), to_hex(golden));
    EXPECT_EQ(must(decode_membership(golden)), conf);
  }
  EXPECT_EQ(must(decode_membership("")), ConfState()) << "none is stored yet";
}

TEST(Codec, Entries) {
  expect_frozen(Entry{.term = 2, .index = 3}, "1002 1803");
  expect_frozen(Entry{.term = 2, .index = 4, .data = std::make_shared<const Bytes>("hi")},
                "1002 1804 22026869");
  expect_frozen(Entry{.term = 2,
                      .index = 4,
                      .context = make_context(1, 2),
                      .data = std::make_shared<const Bytes>("hi")},
                "1002 1804 22026869 2a10 0000000000000001 0000000000000002");
  expect_frozen(change_entry({{{ChangeKind::kAddVoter, 0}, {ChangeKind::kRemove, 5}}}),
                "0802 1001 1802 2208 0a00 0a04 0801 1005");
  expect_frozen(change_entry({.founding = ConfState{.voters = {0}}}),
                "0802 1001 1802 2205 1203 0a0100");
  expect_frozen(change_entry({}), "0802 1001 1802");
  // The older form, of one change.
  EXPECT_EQ(encode(must(decode<Entry>(hex_bytes("0801 1001 1802 2204 0802 1007")))),
            encode(change_entry({{{ChangeKind::kAddLearner, 7}}})));
}

TEST(Codec, EveryFieldOfAMessage) {
  const core::Message message{
      .type = core::MessageType::kSnapshot,
      .from = 2,
      .to = 3,
      .term = 4,
      .index = 5,
      .log_term = 6,
      .commit = 7,
      .commit_term = 8,
      .hint = 9,
      .round = 10,
      .reject = true,
      .transfer = true,
      .in_doubt = true,
      .context = make_context(1, 2),
      .voters = {0, 1},
      .entries = {Entry{.term = 2, .index = 3}},
      .snapshot = std::make_shared<const core::Snapshot>(core::Snapshot{{{}, 1, 1}, "d"})};
  expect_frozen(message,
                "0807 1002 1803 2004 2805 3006 3807 4008 4809 500a 5801 6001"
                "6a10 0000000000000001 0000000000000002 72020001 7a04 1002 1803"
                "82010b 0a0164 1206 0a00 1001 1801 880101");
}

TEST(Codec, RefusesWhatNoMemberWrites) {
  const std::pair<std::string_view, std::string_view> entries[] = {
      {"0803", "unknown entry type 3"},
      {"0801 2202 0803", "unknown change type 3"},
      {"0801 2201 08", "decode ConfChange: "},
      {"0802 2201 0a", "decode ConfChangeV2: "},
      {"2a0101", "request context is not 16 bytes"},
  };
  for (const auto& [hex, text] : entries) {
    EXPECT_THAT(error_text(decode<Entry>(hex_bytes(hex))), testing::StartsWith(text));
  }
  EXPECT_EQ(error_text(decode<core::Message>(hex_bytes("088702"))), "unknown message type 263");
  EXPECT_EQ(error_text(decode<core::Message>(hex_bytes("0801 6a02 0102"))),
            "request context is not 16 bytes");
  EXPECT_FALSE(decode<core::Message>(hex_bytes("7a05 1002")));
}

TEST(Codec, TheAllowancesCoverTheLargestAppend) {
  constexpr uint64_t kLargest = std::numeric_limits<uint64_t>::max();
  const Entry entry{.term = kLargest,
                    .index = kLargest,
                    .context = make_context(kLargest, kLargest),
                    .data = std::make_shared<const Bytes>(3 << 20, 'x')};
  core::Message append{
      core::MessageType::kAppend, kLargest, kLargest, kLargest, kLargest, kLargest, kLargest};
  const auto size = [&] {
    return wire::encoded_size(pb::RaftMessage{.group_id = ~0u, .payload = encode(append)});
  };
  const uint64_t bare = size();
  append.entries = {entry};
  EXPECT_LE(bare, kMessageOverhead);
  EXPECT_LE(size() - bare, entry.size());
}

}  // namespace
}  // namespace kelbrant::raft
