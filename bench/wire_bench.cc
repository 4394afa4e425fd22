// Our codec against the code that stock protobuf generates for the same schema. Both decode into a
// fresh record and drop it, and encode into a fresh buffer, with maps in order.

#include <fmt/core.h>
#include <google/protobuf/io/zero_copy_stream_impl_lite.h>

#include "duel.h"
#include "kelbrant/v1/effects.pb.h"
#include "wire/pb/effects.h"
#include "wire/pb/projections.h"

namespace kelbrant {
namespace {

using pb::PValue;

constexpr int64_t kNow = 1'750'000'000'000'000;

std::string text(size_t size) { return std::string(size, 'x'); }

pb::NodeRecord node() {
  pb::NodeRecord node{.uuid = text(16),
                      .labels = {1, 300},
                      .name = text(12),
                      .group_id = text(8),
                      .acl_tag = text(9),
                      .created_at_us = kNow,
                      .summary = text(400)};
  const auto add = [&](PValue value) {
    node.attributes[fmt::format("attribute_{:02}", node.attributes.size())] = std::move(value);
  };
  for (int i = 0; i < 5; ++i) add(PValue::string_value(text(24)));
  for (const int64_t number : {7, 1815, 86'400'000}) add(PValue::int_value(number));
  add(PValue::float_value(0.75));
  add(PValue::list_value({std::vector(4, PValue::int_value(42))}));
  return node;
}

pb::EffectsBatch batch() {
  const pb::EdgeRecord edge{.edge_uuid = text(16),
                            .etype = 1,
                            .src = text(16),
                            .dst = text(16),
                            .name = text(12),
                            .fact = text(80),
                            .group_id = text(8),
                            .acl_tag = text(9),
                            .t_created_us = kNow,
                            .episodes = {text(16), text(16)},
                            .attributes = {{"attribute_00", PValue::float_value(0.75)}}};
  pb::EffectsBatch batch{.shard_id = 1, .request_id = text(16), .created_at_us = kNow};
  batch.effects.insert(batch.effects.end(), 500, pb::Effect::put_node(node()));
  batch.effects.insert(batch.effects.end(), 500, pb::Effect::put_edge(edge));
  return batch;
}

pb::EnrichCheckpoint checkpoint() {
  return {.state = pb::EnrichState::kFactsExtracted,
          .stage = 4,
          .stage_output_blob = text(8 << 10),
          .attempt = 1,
          .lease = pb::Lease{"node-1", kNow},
          .filter_snapshot = text(18),
          .session_uuid = text(16),
          .seq = 12,
          .group_id = text(8),
          .stage_prompt_versions = {{2, "v1"}, {4, "v1"}}};
}

void report(std::string_view name, bench::Duel duel, double goal) {
  fmt::print("{:<20} {:>10.1f} ns   stock {:>10.1f} ns   {:.2f} times as fast (goal {})\n", name,
             duel.ours, duel.theirs, duel.theirs / duel.ours, goal);
}

template <typename Ours, typename Stock>
bench::Duel decoding(const Bytes& bytes, int calls) {
  return bench::duel(
      calls,
      [&] {
        INVARIANT(wire::decode<Ours>(bytes), "we read it");
        return true;
      },
      [&] {
        INVARIANT(Stock().ParseFromString(bytes), "stock reads it");
        return true;
      });
}

Bytes encode_in_order(const google::protobuf::Message& message) {
  Bytes bytes(message.ByteSizeLong(), '\0');
  google::protobuf::io::ArrayOutputStream array(bytes.data(), static_cast<int>(bytes.size()));
  google::protobuf::io::CodedOutputStream stream(&array);
  stream.SetSerializationDeterministic(true);
  message.SerializeWithCachedSizes(&stream);
  stream.Trim();
  return bytes;
}

template <typename Stock, typename Ours>
void both_ways(const std::string& name, const Ours& record, int calls, double goal) {
  const Bytes bytes = wire::encode(record);
  Stock stock;
  INVARIANT(stock.ParseFromString(bytes) && encode_in_order(stock) == bytes, "both write the same");
  report(name + " decode", decoding<Ours, Stock>(bytes, calls), goal);
  report(name + " encode",
         bench::duel(
             calls, [&] { return wire::encode(record); }, [&] { return encode_in_order(stock); }),
         goal);
}

void run() {
  both_ways<v1::NodeRecord>("node-10", node(), 2000, 2.5);
  both_ways<v1::EffectsBatch>("batch-1000", batch(), 3, 2);
  const pb::SetVector vector{.uuid = text(16), .values = std::vector(1024, 0.5f)};
  report("vector-1024 decode", decoding<pb::SetVector, v1::SetVector>(wire::encode(vector), 20'000),
         1);
  report("checkpoint-header",
         decoding<pb::EnrichCheckpointHeaderProjection, v1::EnrichCheckpoint>(
             wire::encode(checkpoint()), 10'000),
         10);
}

}  // namespace
}  // namespace kelbrant

int main() { kelbrant::run(); }
