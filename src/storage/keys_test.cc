#include "storage/keys.h"

#include <memory>
#include <set>
#include <vector>

#include "base/testing/test.h"
#include "storage/testing/samples.h"

namespace kelbrant::storage::keys {
namespace {

constexpr uint32_t kShard = 0x01020304;
constexpr uint64_t kScope = 0x1122334455667788;
const Uuid16 kA = filled_uuid(0xaa);
const Uuid16 kB = filled_uuid(0xbb);
const Uuid16 kEdge = filled_uuid(0xee);
const EdgeEnds kEnds = {kA, 0x0506, kB};

Blake3Digest filled_digest(uint8_t byte) {
  Blake3Digest digest;
  digest.fill(byte);
  return digest;
}

// Hexadecimal digits in which S stands for the shard, P for the scope, and A, B and E for the
// uuids.
Bytes layout(std::string_view text) {
  std::string digits;
  for (const char letter : text) {
    if (letter == 'S') {
      digits += "01020304";
    } else if (letter == 'P') {
      digits += "1122334455667788";
    } else {
      digits.append(letter >= 'A' && letter <= 'E' ? 32 : 1, letter);
    }
  }
  return hex_bytes(digits);
}

TEST(Keys, HaveTheirStoredLayouts) {
  const std::vector<std::pair<Key, std::string_view>> cases = {
      {shard_prefix(kShard), "S"},
      {node_key(kShard, kA), "S A"},
      {ord_tree_key(kShard, kB, kA), "S B A"},
      {adjacency_key(kShard, Role::kSource, kEnds, kEdge), "S A 0506 B E"},
      {adjacency_key(kShard, Role::kTarget, kEnds, kEdge), "S B 0506 A E"},
      {out_prefix_etype(kShard, kA, 7), "S A 0007"},
      {label_prefix(kShard, 300), "S 012c"},
      {label_key(kShard, 300, kA), "S 012c A"},
      {group_prefix(kShard, kB, ElementKind::kNode, 300), "S B 00 012c"},
      {group_key(kShard, kB, ElementKind::kEdge, kAnyLabel, kA), "S B 01 0000 A"},
      {range_prefix(kShard, 2), "S 0002"},
      {range_prefix_value(kShard, 2, "\1\1"), "S 0002 0101"},
      {range_key(kShard, 2, "\1\1", ElementKind::kEdge, kEdge), "S 0002 0101 01 E"},
      {unique_entity_prefix(kShard, "g1"), "S ffff 00000002 6731"},
      {unique_entity_key(kShard, "g1", "ada"), "S ffff 00000002 6731 616461"},
      {detached_session_prefix(kShard, "g1"), "S fffe 00000002 6731"},
      {detached_session_key(kShard, "g1", kA), "S fffe 00000002 6731 A"},
      {relation_key(kShard, kA, "g1", 256, kB), "S fffd A 08950707b53f1215 8000000000000100 B"},
      {relation_until(kShard, kA, "g1", std::nullopt),
       "S fffd A 08950707b53f1215 ffffffffffffffff"},
      {vec_prefix(kShard, 3), "S 03"},
      {vec_key(kShard, 3, kA), "S 03 A"},
      {vlog_key(kShard, 256, 2), "S 0000000000000100 0002"},
      {vlog_upto(kShard, 255), "S 0000000000000100"},
      {vlog_upto(kShard, ~uint64_t{0}), "S ffffffffffffffff"},
      {vhnsw_key(kShard, 3, HnswTag::kIdMap, "abcd"), "S 03 01 61626364"},
      {outbox_key(kShard, 256), "S 0000000000000100"},
      {vmeta_key(kShard, 3), "S 20 03"},
      {pack_scope_counts_key(kShard, kScope), "S 21 P"},
      {pack_cleanup_receipt_key(kShard, filled_digest(0xaa)), "S 22 A A"},
      {dedup_key(kShard, "r"), "S 72"},
      {revocation_key(kShard, "r"), "S 08 72"},
      {post_prefix(kShard, 4, "run"), "S 04 72756e 00"},
      {post_key(kShard, 4, "run", kA), "S 04 72756e 00 A"},
      {stat_doclen_prefix(kShard, 4), "S 00 04"},
      {stat_doclen_key(kShard, 4, kA), "S 00 04 A"},
      {stat_df_key(kShard, 4, "run"), "S 01 04 72756e 00"},
      {stat_corpus_key(kShard, 4), "S 02 04"},
      {docid_forward_prefix(kShard), "S 00"},
      {docid_key(kShard, kA), "S 00 A"},
      {docid_reverse_key(kShard, 258), "S 01 00000102"},
      {session_msg_key(kShard, kA, 256), "S A 0000000000000100"},
      {enrich_pending_key(1, "g1", "\x11\x11\x11", 256, filled_uuid(0x22)),
       "00000001 08950707b53f1215 11111100000000000000000000000000 0000000000000100"
       "22222222222222222222222222222222"},
      {enrich_pending_key(kShard, "", Bytes(20, '\xaa'), 1, kEdge),
       "S cbf29ce484222325 A 0000000000000001 E"},
      {context_manifest_key(kShard, kB, kA), "S B A"},
      {challenge_key(kShard, filled_digest(0xbb)), "S B B"},
      {delegation_key(kShard, "d"), "S 64"},
      {dream_coeffs_key(kShard, kA), "S ff A"},
      {edge_incidence_key(kShard, kEdge), "S 00 E"},
      {edge_incidence_value({RoleSet::kBoth, kEnds}), "03 A 0506 B"},
      {endpoint_incidence_prefix(kShard, kB), "S 01 B"},
      {endpoint_incidence_key(kShard, kB, Role::kTarget, kEdge), "S 01 B 01 E"},
      {derived_incidence_prefix(kShard, kEdge), "S 02 E"},
      {derived_incidence_key(kShard, kEdge, Role::kSource, kEnds), "S 02 E 00 A 0506 B"},
      {endpoint_incidence_summary_key(kShard, kA), "S 03 A"},
      {endpoint_incidence_summary_value({2, filled_digest(0xaa), filled_digest(0xbb)}),
       "0000000000000002 A A B B"},
      {edge_endpoint_incidence_prefix(kShard, kEdge), "S 04 E"},
      {edge_endpoint_incidence_key(kShard, kEdge, Role::kTarget, kB), "S 04 E 01 B"},
      {edge_history_prefix(kShard), "S 05"},
      {edge_history_key(kShard, kEdge), "S 05 E"},
      {edge_history_value({EdgeState::kTombstoned, RoleSet::kSource, kEnds}), "02 01 A 0506 B"},
      {pack_record_prefix(kShard, kScope), "S 00 P"},
      {pack_record_key(kShard, kScope, ElementKind::kNode, kA), "S 00 P 00 A"},
      {pack_fork_marker_key(kShard, kA), "S 01 A"},
      {pack_artifact_prefix(kShard, kScope), "S 02 P"},
      {pack_artifact_chunk_key(kShard, kScope, 258), "S 02 P 00000102"},
  };
  for (const auto& [key, expected] : cases) {
    EXPECT_EQ(to_hex(key), to_hex(layout(expected))) << expected;
  }
}

TEST(Keys, HoldNamesUpToALengthAndHashesOfLongerOnes) {
  for (size_t size = 0; size <= KeyText::kLongest; ++size) {
    const Bytes term(size, 't');
    auto original = std::make_unique<Key>(post_key(kShard, 4, term, kA));
    const Key copy = *original;
    original.reset();
    ASSERT_EQ(copy, layout("S 04") + term + layout("00 A"));
  }
  const Bytes term(KeyText::kLongest + 1, 't');
  const Bytes expected = Bytes(169, 't') + "fa1da036f56183a5a04912fb23953aa4";
  EXPECT_EQ(post_key(kShard, 4, term, kA), layout("S 04") + expected + layout("00 A"));

  // Texts that begin alike have keys of their own, in every family.
  const auto keys_with = [](const Bytes& text) {
    return std::vector<Key>{
        post_prefix(kShard, 4, text),        stat_df_key(kShard, 4, text),
        range_prefix_value(kShard, 2, text), unique_entity_key(kShard, "g", text),
        unique_entity_prefix(kShard, text),  detached_session_prefix(kShard, text)};
  };
  const std::vector<Key> some = keys_with(Bytes(1 << 20, 't') + 'a');
  const std::vector<Key> others = keys_with(Bytes(1 << 20, 't') + 'b');
  for (size_t i = 0; i < some.size(); ++i) {
    EXPECT_LT(some[i].size(), 256);
    EXPECT_NE(some[i], others[i]);
  }
}

// The values that the byte at an offset may have.
struct Allowed {
  size_t offset;
  std::set<int> values;
};

template <typename Parser, typename Parsed>
void expect_parses(Parser parse, std::string_view text, const Parsed& expected,
                   const std::vector<Allowed>& checked_bytes = {}) {
  SCOPED_TRACE(text);
  const Bytes bytes = layout(text);
  EXPECT_EQ(parse(bytes), expected);
  EXPECT_FALSE(parse(bytes + '\0'));
  for (size_t size = 0; size < bytes.size(); ++size) EXPECT_FALSE(parse(bytes.substr(0, size)));
  for (const auto& [offset, allowed] : checked_bytes) {
    Bytes changed = bytes;
    for (int value = 0; value < 256; ++value) {
      changed[offset] = static_cast<char>(value);
      EXPECT_EQ(parse(changed).has_value(), allowed.contains(value)) << offset << ": " << value;
    }
  }
}

TEST(Keys, ParsersCheckLengthsTagsAndRoles) {
  expect_parses(uuid_from_key, "S A", kA);
  expect_parses(pcoact_pair_from_key, "S A B", std::pair(kA, kB));
  expect_parses(ord_tree_child_from_key, "S A B", kB);
  expect_parses(parse_out_key, "S A 0506 B E", Adjacency{kShard, kA, 0x0506, kB, kEdge});
  expect_parses(session_seq_from_key, "S A P", kScope);
  expect_parses(docid_uuid_from_key, "S 00 A", kA, {{4, {0}}});
  expect_parses(enrich_pending_parts, "S P A 0000000000000100 E", PendingEpisode{256, kEdge});
  expect_parses(parse_edge_incidence_value, "02 A 0506 B", EdgeIncidence{RoleSet::kTarget, kEnds},
                {{0, {1, 2, 3}}});
  expect_parses(parse_endpoint_incidence_key, "S 01 B 01 E",
                EndpointIncidence{kShard, kB, Role::kTarget, kEdge}, {{4, {1}}, {21, {0, 1}}});
  expect_parses(parse_derived_incidence_key, "S 02 E 01 A 0506 B",
                DerivedIncidence{kShard, kEdge, Role::kTarget, kEnds}, {{4, {2}}, {21, {0, 1}}});
  expect_parses(parse_endpoint_incidence_summary_value, "P A A B B",
                EndpointSummary{kScope, filled_digest(0xaa), filled_digest(0xbb)});
  expect_parses(parse_edge_endpoint_incidence_key, "S 04 E 00 A",
                EndpointIncidence{kShard, kA, Role::kSource, kEdge}, {{4, {4}}, {21, {0, 1}}});
  expect_parses(parse_edge_history_key, "S 05 E", EdgeHistoryKey{kShard, kEdge}, {{4, {5}}});
  expect_parses(parse_edge_history_value, "02 03 A 0506 B",
                EdgeHistory{EdgeState::kTombstoned, RoleSet::kBoth, kEnds},
                {{0, {1, 2}}, {1, {1, 2, 3}}});
  expect_parses(parse_pack_record_key, "S 00 P 01 E",
                PackRecordKey{kShard, kScope, ElementKind::kEdge, kEdge}, {{4, {0}}, {13, {0, 1}}});
  expect_parses(parse_pack_artifact_chunk_key, "S 02 P 00000102",
                PackArtifactChunkKey{kShard, kScope, 258}, {{4, {2}}});
}

TEST(RoleSet, HoldsItsRoles) {
  EXPECT_TRUE(holds(RoleSet::kSource, Role::kSource) && !holds(RoleSet::kSource, Role::kTarget));
  EXPECT_TRUE(holds(RoleSet::kTarget, Role::kTarget) && !holds(RoleSet::kTarget, Role::kSource));
  EXPECT_TRUE(holds(RoleSet::kBoth, Role::kSource) && holds(RoleSet::kBoth, Role::kTarget));
}

}  // namespace
}  // namespace kelbrant::storage::keys
