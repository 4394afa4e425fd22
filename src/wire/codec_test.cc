#include "wire/codec.h"

#include <bit>

#include "base/testing/test.h"
#include "base/text/hex.h"
#include "base/varint.h"
#include "wire/memory_budget.h"
#include "wire/pb/admin.h"
#include "wire/pb/admin_inspect.h"
#include "wire/pb/debug_log.h"
#include "wire/pb/memory.h"
#include "wire/pb/projections.h"
#include "wire/pb/query.h"
#include "wire/pb/raft.h"

namespace kelbrant::wire {
namespace {

using pb::Effect;
using pb::PValue;
using testing::EndsWith;

template <Message M>
void expect_bytes(const M& record, std::string_view digits) {
  SCOPED_TRACE(debug_text(record));
  const Bytes bytes = hex_bytes(digits);
  EXPECT_EQ(to_hex(encode(record)), to_hex(bytes));
  EXPECT_EQ(encoded_size(record), bytes.size());
  EXPECT_EQ(must(decode<M>(bytes)), record);
}

// What other writers may send, and the one form it has when written again.
template <Message M>
void expect_canonical(std::string_view read, std::string_view written) {
  SCOPED_TRACE(read);
  EXPECT_EQ(to_hex(encode(must(decode<M>(hex_bytes(read))))), to_hex(hex_bytes(written)));
}

template <Decodable M>
void expect_error(std::string_view digits, const std::string& text) {
  EXPECT_EQ(error_text(decode<M>(hex_bytes(digits))), "failed to decode Protobuf message: " + text)
      << digits;
}

Bytes delimited(uint32_t number, ByteView content) {
  Bytes field;
  append_varint(field, number << 3 | 2);
  append_varint(field, content.size());
  return field.append(content);
}

PValue in_lists(int count, PValue value = PValue::int_value(1)) {
  for (int i = 0; i < count; ++i) value = PValue::list_value({{std::move(value)}});
  return value;
}

TEST(Encode, WritesExactlyTheseBytes) {
  expect_bytes(pb::NodeRecord{}, "");
  expect_bytes(pb::WipeDataResponse{.deleted_counts = {{"a", 0}, {"", 0}}}, "0A 00 0A 03 0A 01 61");
  expect_bytes(pb::EdgeRecord{.t_expired_us = 0, .routing_epoch = 5}, "50 00 80 01 05");
  expect_bytes(pb::EffectsBatch{.effects = {Effect::trim_outbox({0}), {}}}, "22 02 62 00 22 00");
  expect_bytes(pb::ClearLogsResponse{.deleted_per_node = {{7, 3}, {2, 0}}},
               "0A 02 08 02 0A 04 08 07 10 03");
  expect_bytes(pb::SnapshotChunk{.group = 1, .total_len = 2, .data = "\x03"},
               "08 01 22 01 03 28 02");
  expect_bytes(pb::RoutingError::routing_stale({0}), "12 00");
  expect_bytes(pb::RoutingError::resource_exhausted({250}), "1A 03 08 FA 01");
  expect_bytes(pb::PackManifest{.core = pb::PackManifestCore{}}, "0A 00");
  expect_bytes(pb::PackRecordBatch{.batch_format = 1}, "F8 07 01");
  expect_bytes(pb::NodeRecord{.labels = {1, 300, 0}}, "12 04 01 AC 02 00");
  expect_bytes(pb::SetVector{.values = {1.0f, -0.0f}}, "1A 08 0000803F 00000080");
  expect_bytes(pb::MemoryOpStateCount{.state = -1}, "08 FFFFFFFFFFFFFFFFFF01");
  expect_bytes(pb::Origin{.source_class = pb::SourceClass{-2}}, "08 FEFFFFFFFFFFFFFFFF01");
  expect_bytes(pb::PackProvenance{.trust_weight = -0.0f}, "");
  expect_bytes(PValue::float_value(-0.0), "21 0000000000000080");
  expect_bytes(PValue::null_value(false), "08 00");
  expect_bytes(PValue::string_value(""), "2A 00");
  expect_bytes(pb::PMap{{{"é", {}}, {"z", PValue::int_value(0)}}},
               "0A 07 0A 01 7A 12 02 18 00  0A 04 0A 02 C3 A9");
  auto fork = pb::ForkPackRequest::all(false);
  fork.group_id = "g";
  fork.operation_id = "o";
  expect_bytes(fork, "12 01 67 18 00 2A 01 6F");
}

TEST(Encode, Appends) {
  Bytes out = "before";
  encode(pb::StoredLogId{.term = 5, .index = 9}, out);
  EXPECT_EQ(out, "before" + hex_bytes("08 05 18 09"));
}

TEST(Encode, KeepsTheBitsOfANanWhichEqualsNothing) {
  constexpr uint32_t kBits = 0xffc01234;
  const pb::PackProvenance record{.trust_weight = std::bit_cast<float>(kBits)};
  EXPECT_EQ(std::bit_cast<uint32_t>(must(decode<pb::PackProvenance>(encode(record))).trust_weight),
            kBits);
  EXPECT_NE(record, record);
}

TEST(Decode, TakesWhatIsNotCanonical) {
  // Unknown fields of every wire type, the last a group in a group.
  expect_canonical<pb::Origin>(
      "78 01 79 0102030405060708 7A 01 FF 7D 01020304 7B 0B 08 01 0C 7C 08 02", "08 02");
  expect_canonical<pb::Origin>("F8FFFFFF0F 00", "");        // the largest field number
  expect_canonical<pb::Origin>("88 00 81 80 00", "08 01");  // padded varints
  expect_canonical<pb::Origin>("12 01 61 08 09 12 01 62", "08 09 12 01 62");
  expect_canonical<pb::DeleteNode>("10 8080808010", "10 01");      // any bit makes a bool true
  expect_canonical<pb::SlotAssignment>("08 8780808010", "08 07");  // the low 32 bits
  expect_canonical<pb::NodeRecord>("10 01 12 02 02 03 12 00 10 04", "12 04 01 02 03 04");
  expect_canonical<pb::SetVector>("1D 0000803F 1A 04 00000040", "1A 08 0000803F 00000040");
  expect_canonical<pb::EnrichCheckpoint>("2A 03 0A 01 77 2A 02 10 05", "2A 05 0A 01 77 10 05");
  // Another arm replaces, the same arm merges.
  expect_canonical<PValue>("18 05 2A 01 61", "2A 01 61");
  expect_canonical<PValue>("3A 02 0A 00 3A 04 0A 02 18 01", "3A 06 0A 00 0A 02 18 01");
  expect_canonical<PValue>("3A 02 0A 00 18 01 3A 00", "3A 00");
  // Entries c, a, b, a: sorted, and the later a wins.
  expect_canonical<pb::WipeDataResponse>(
      "0A 03 0A0163 0A 05 0A0161 1001 0A 03 0A0162 0A 05 1002 0A0161",
      "0A 05 0A0161 1002 0A 03 0A0162 0A 03 0A0163");
  // A later entry replaces a message; it does not merge into it.
  expect_canonical<pb::PMap>("0A 06 12 04 3A 02 0A 00 0A 04 12 02 3A 00", "0A 04 12 02 3A 00");
}

TEST(Decode, NamesTheFaultAndTheFieldsAroundIt) {
  expect_error<pb::Origin>("10 05",
                           "Origin.actor_id: invalid wire type: Varint (expected LengthDelimited)");
  expect_error<pb::SetVector>(
      "19 0000000000000000",
      "SetVector.values: invalid wire type: SixtyFourBit (expected ThirtyTwoBit)");
  expect_error<pb::NodeRecord>(
      "43", "NodeRecord.attributes: invalid wire type: StartGroup (expected LengthDelimited)");
  expect_error<PValue>("1C", "PValue.kind: invalid wire type: EndGroup (expected Varint)");
  expect_error<pb::AssignSlots>("08", "AssignSlots.namespace: invalid varint");
  expect_error<pb::Origin>("08 FFFFFFFFFFFFFFFFFF02", "Origin.source_class: invalid varint");
  expect_error<pb::Origin>("80", "invalid varint");
  expect_error<pb::Origin>("8080808010", "invalid key value: 4294967296");
  expect_error<pb::Origin>("0E", "invalid wire type value: 6");
  expect_error<pb::Origin>("02", "invalid tag value: 0");
  expect_error<pb::Origin>("7C", "unexpected end group tag");
  expect_error<pb::Origin>("7B 74", "unexpected end group tag");
  expect_error<pb::Origin>("7B", "invalid varint");
  expect_error<pb::Origin>("79 00", "buffer underflow");
  expect_error<pb::Origin>("12 02 61", "Origin.actor_id: buffer underflow");
  expect_error<pb::Origin>("12 FFFFFFFFFFFFFFFFFF01", "Origin.actor_id: buffer underflow");
  const std::string not_utf8 = "invalid string value: data is not UTF-8 encoded";
  expect_error<pb::NodeRecord>("42 05 12 03 2A 01 FF",
                               "PValue.kind: NodeRecord.attributes: " + not_utf8);
  expect_error<pb::NodeRecord>("42 03 0A 01 FF", "NodeRecord.attributes: " + not_utf8);
  expect_error<pb::ContextManifest::Entry>(
      "08 00", "Entry.uuid: invalid wire type: Varint (expected LengthDelimited)");
}

TEST(Decode, TellsTheEndOfTheInputFromTheEndOfAMessage) {
  const std::string exceeded = "delimited length exceeded";
  expect_error<pb::EffectsBatch>("22 03 62 05 08 30 00 30 00 30 00",
                                 "EffectsBatch.effects: " + exceeded);
  expect_error<pb::EffectsBatch>("22 03 62 05 08",
                                 "Effect.op: EffectsBatch.effects: buffer underflow");
  expect_error<pb::EffectsBatch>("22 03 62 01 08 30 00",
                                 "Effect.op: EffectsBatch.effects: " + exceeded);
  expect_error<pb::EffectsBatch>(
      "22 03 62 01 08", "TrimOutbox.upto_seq: Effect.op: EffectsBatch.effects: invalid varint");
  expect_error<pb::EffectsBatch>("22 01 80 30 00", "EffectsBatch.effects: " + exceeded);
  expect_error<pb::EffectsBatch>("22 02 FB 07 30 00", "EffectsBatch.effects: " + exceeded);
  expect_error<pb::WipeDataResponse>("0A 02 0A 01 30 00",
                                     "WipeDataResponse.deleted_counts: " + exceeded);
  expect_error<Effect>("0A 05 12 01 80 30 00", "NodeRecord.labels: Effect.op: " + exceeded);
  expect_error<pb::SetVector>("1A 03 000000 08 00", "SetVector.values: " + exceeded);
  expect_error<pb::SetVector>("1A 03 000000", "SetVector.values: buffer underflow");
}

TEST(Decode, StopsBelowLevel100) {
  EXPECT_EQ(must(decode<PValue>(encode(in_lists(50)))), in_lists(50));
  EXPECT_THAT(error_text(decode<PValue>(encode(in_lists(51)))),
              EndsWith("PList.items: PValue.kind: recursion limit reached"));

  const auto unknown_field_inside = [](int lists) {
    Bytes bytes = hex_bytes("78 00");
    for (int i = 0; i < lists; ++i) bytes = delimited(7, delimited(1, bytes));
    return error_text(decode<PValue>(bytes));
  };
  EXPECT_EQ(unknown_field_inside(49), kNoError);
  EXPECT_THAT(unknown_field_inside(50), EndsWith("recursion limit reached"));

  EXPECT_OK(decode<pb::Origin>(Bytes(100, '\x7b') + Bytes(100, '\x7c')));
  EXPECT_THAT(error_text(decode<pb::Origin>(Bytes(101, '\x7b') + Bytes(101, '\x7c'))),
              EndsWith("recursion limit reached"));
}

// Inserting each entry in its place, or sorting after each piece, would not end in the test's time.
TEST(Decode, SortsAMapThatArrivesBackwardsAndInPiecesOnce) {
  constexpr int kEntries = 500'000;
  Bytes bytes;
  for (int i = kEntries; i > 0; --i) {
    bytes += delimited(1, delimited(8, delimited(1, std::to_string(1'000'000 + i))));
  }
  const auto batch = must(decode<pb::EffectsBatch>(delimited(4, bytes)));
  const auto& attributes = batch.effects.at(0).op.put_node()->attributes;
  EXPECT_EQ(attributes.size(), kEntries);
  EXPECT_TRUE(std::ranges::is_sorted(attributes, {}, [](const auto& e) { return e.first; }));
}

// Two bytes on the wire make one of these.
static_assert(sizeof(Effect) <= 40 && sizeof(PValue) <= 40 &&
              sizeof(pb::PackRecordBatchEntry) <= 40);

TEST(Merge, AddsToARecordOrLeavesItAlone) {
  pb::NodeRecord node{.labels = {1}, .name = "old", .summary = "kept", .attributes = {{"b", {}}}};
  const Bytes more =
      encode(pb::NodeRecord{.labels = {2}, .name = "new", .attributes = {{"a", {}}}});
  const pb::NodeRecord before = node;
  EXPECT_FALSE(merge(node, more + '\x80'));
  EXPECT_EQ(node, before);
  EXPECT_OK(merge(node, more));
  EXPECT_EQ(node, (pb::NodeRecord{.labels = {1, 2},
                                  .name = "new",
                                  .summary = "kept",
                                  .attributes = {{"a", {}}, {"b", {}}}}));
}

TEST(Projection, ReadsItsFieldsAndDoesNotLookInsideTheOthers) {
  const pb::Lease lease{"node-1", 9};
  const Bytes row = encode(pb::EnrichCheckpoint{.state = pb::EnrichState::kFailed,
                                                .stage_output_blob = "output",
                                                .attempt = 5,
                                                .lease = lease,
                                                .group_id = "g",
                                                .provided = {{.summary = "\xff"}}});
  EXPECT_FALSE(decode<pb::EnrichCheckpoint>(row));
  EXPECT_EQ(must(decode<pb::EnrichCheckpointHeaderProjection>(row)),
            (pb::EnrichCheckpointHeaderProjection{
                .state = pb::EnrichState::kFailed, .attempt = 5, .lease = lease, .group_id = "g"}));
  const auto output = must(decode<pb::EnrichCheckpointOutputProjection>(row)).stage_output_blob;
  EXPECT_EQ(output, "output");
  EXPECT_EQ(output.data(), row.data() + row.find("output"));

  const Bytes node = encode(pb::NodeRecord{.name = "n", .group_id = "g", .acl_tag = "t"});
  const Bytes edge = encode(pb::EdgeRecord{.dst = "d", .group_id = "g", .acl_tag = "t"});
  EXPECT_EQ(must(decode<pb::NodeAccessProjection>(node)), (pb::NodeAccessProjection{"g", "t"}));
  EXPECT_EQ(must(decode<pb::EdgeAccessProjection>(edge)), (pb::EdgeAccessProjection{"g", "t"}));
  expect_error<pb::NodeAccessProjection>(
      "22 01 FF", "NodeAccessProjection.group_id: invalid string value: data is not UTF-8 encoded");
  static_assert(!Message<pb::NodeAccessProjection>, "writing one back would lose fields");
}

pb::EffectsBatch batch_with(PValue attribute) {
  return {.effects = {Effect::put_node({.attributes = {{"a", std::move(attribute)}}})}};
}

TEST(Check, CountsLevelsAsTheDecoderDoes) {
  EXPECT_EQ(check(pb::EffectsBatch{}).deepest_level, 0);
  EXPECT_EQ(check(batch_with(in_lists(46))).deepest_level, 96);

  const auto map_of = [](PValue value) { return PValue::map_value({{{"k", std::move(value)}}}); };
  const std::pair<PValue, int> cases[] = {
      {in_lists(48), 100},
      {in_lists(48, PValue::list_value({})), 101},
      {in_lists(47, map_of({})), 100},  // a value at its default is not written
      {in_lists(47, map_of(PValue::int_value(0))), 101},
  };
  for (const auto& [attribute, level] : cases) {
    const pb::EffectsBatch batch = batch_with(attribute);
    const CheckReport report = check(batch);
    EXPECT_EQ(report.deepest_level, level);
    EXPECT_EQ(report.readable(), decode<pb::EffectsBatch>(encode(batch)).has_value());
    EXPECT_FALSE(report.readable(1));
  }
}

TEST(Check, NamesTheFirstTextThatIsNotUtf8) {
  EXPECT_TRUE(check(pb::NodeRecord{.uuid = "\xff", .name = "é"}).readable());
  EXPECT_EQ(check(pb::WipeDataResponse{.deleted_counts = {{"\xc3", 1}}}).bad_text_at,
            "WipeDataResponse.deleted_counts");

  pb::EffectsBatch batch = batch_with(PValue::string_value("\xed\xa0\x80"));
  batch.effects.push_back(Effect::put_node({.name = "\xff", .attributes = {{"a", in_lists(3)}}}));
  const CheckReport report = check(batch);
  EXPECT_FALSE(report.readable());
  EXPECT_EQ(report.deepest_level, 10);
  EXPECT_EQ(report.message(),
            "PValue.kind: NodeRecord.attributes: Effect.op: EffectsBatch.effects: "
            "text is not UTF-8 encoded");
}

TEST(DebugText, ShowsEveryFieldInSchemaOrder) {
  EXPECT_EQ(debug_text(pb::RoutingError::routing_stale({7})),
            "RoutingError { detail: Some(RoutingStale(RoutingStale { current_epoch: 7 })) }");
  EXPECT_EQ(debug_text(pb::RaftDeliverAck{}), "RaftDeliverAck");
  EXPECT_EQ(debug_text(pb::SetVector{.uuid = "k1", .values = {0.1f, 1}}),
            "SetVector { vkind: 0, uuid: [107, 49], values: [0.1, 1.0] }");
  EXPECT_EQ(debug_text(pb::PMap{{{"a\n", {}}}}),
            R"(PMap { entries: {"a\n": PValue { kind: None }} })");
  EXPECT_EQ(debug_text(pb::PutEnrichment{.expect_state = pb::EnrichState{99}}),
            "PutEnrichment { episode_uuid: [], checkpoint: None, expect_state: Some(99) }");
}

TEST(DebugText, ShowsOnlyTheLengthOfSecrets) {
  EXPECT_EQ(debug_text(pb::RotateNodeKey{.key_id = 2, .key = Bytes(32, 'k')}),
            "RotateNodeKey { key_id: 2, key: <32 bytes>, if_absent: false }");
  EXPECT_EQ(debug_text(pb::Keyring{.keys = {{1, "key"}}}),
            "Keyring { active_key_id: 0, keys: {1: <3 bytes>} }");
}

TEST(Enumeration, HasAFullNameAndADebugName) {
  EXPECT_EQ(full_name(pb::DreamState::kBudgetWait), "DREAM_STATE_BUDGET_WAIT");
  EXPECT_EQ(debug_text(pb::DreamState::kBudgetWait), "BudgetWait");
  EXPECT_EQ(debug_text(pb::RerankerKind::kRrf), "Rrf");
  EXPECT_EQ(debug_text(pb::ClueOverride::kClueOn), "ClueOn");
  EXPECT_EQ(debug_text(pb::PackErrorCode::kCidMismatch), "CidMismatch");
  EXPECT_TRUE(is_known(pb::EmbedderStatus::State::kReady));
  EXPECT_FALSE(is_known(pb::DreamState{5}));
}

class CountedBudget final : public MemoryBudget {
 public:
  explicit CountedBudget(size_t limit) : limit_(limit) {}
  size_t taken = 0;

 private:
  bool grant(size_t bytes) override { return (taken += bytes) <= limit_; }
  const size_t limit_;
};

// `held` is what the lists and boxes of the decoded record take at least.
template <Message M>
void expect_counted(std::string_view piece, size_t held_for_each) {
  SCOPED_TRACE(piece);
  constexpr size_t kCount = 1000;
  Bytes bytes;
  for (size_t i = 0; i < kCount; ++i) bytes += hex_bytes(piece);
  CountedBudget ample(Bytes::npos);
  EXPECT_EQ(decode<M>(bytes, ample), decode<M>(bytes));
  EXPECT_GE(ample.taken, kCount * held_for_each);
  EXPECT_LE(ample.taken, 6 * kCount * held_for_each);

  CountedBudget scarce(ample.taken - 1);
  EXPECT_THAT(error_text(decode<M>(bytes, scarce)), EndsWith("the message takes too much memory"));
  EXPECT_TRUE(scarce.exhausted());
}

TEST(Decode, AsksABudgetForWhatOutgrowsTheInput) {
  expect_counted<pb::AddEpisodeRequest>("52 00", sizeof(pb::AttachedReview));
  expect_counted<pb::EffectsBatch>("22 02 0A 00", sizeof(Effect) + sizeof(pb::NodeRecord));
  expect_counted<pb::WipeDataResponse>("0A 00", sizeof(std::pair<std::string, uint32_t>));
  expect_counted<pb::NodeRecord>("10 01", sizeof(uint32_t));
  expect_counted<pb::NodeRecord>("12 02 01 02", 2 * sizeof(uint32_t));
  expect_counted<pb::SetVector>("1A 04 00 00 00 00", sizeof(float));
}

}  // namespace
}  // namespace kelbrant::wire
