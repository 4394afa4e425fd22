#include "graph/text/range_index.h"

#include "base/testing/test.h"
#include "graph/builtins/names.h"
#include "storage/testing/samples.h"

namespace kelbrant::graph {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

const Bytes kUuid = storage::filled_uuid(0x11).to_bytes();

std::vector<int> index_ids(const std::vector<storage::Key>& entries) {
  std::vector<int> ids;
  for (const ByteView key : entries) ids.push_back(load_be<uint16_t>(&key[4]));
  return ids;
}

TEST(RangeIndex, ANodeHasEntriesForTheSetPropertiesOfEachLabel) {
  pb::NodeRecord node{
      .uuid = kUuid, .labels = {labels::kSaga, labels::kEntity}, .name = "Ada", .group_id = "g1"};
  const auto entries = index_entries_for_node(1, node);
  EXPECT_THAT(index_ids(entries), ElementsAre(1, 2, 10, 11));
  EXPECT_EQ(ByteView(entries[1]), hex_bytes("00000001 0002 05 416461 0001 00") + kUuid);

  node = {.uuid = kUuid, .labels = {labels::kEpisodic}, .created_at_us = -1};
  node.attributes["valid_at"] = pb::PValue::string_value("May");
  EXPECT_THAT(index_ids(index_entries_for_node(1, node)), ElementsAre(6, 13));
  for (const pb::PValue& unordered : {pb::PValue::list_value({}), pb::PValue()}) {
    node.attributes["valid_at"] = unordered;
    EXPECT_THAT(index_ids(index_entries_for_node(1, node)), ElementsAre(6));
  }

  node.uuid.pop_back();
  EXPECT_THAT(index_entries_for_node(1, node), IsEmpty());
}

TEST(RangeIndex, AnEdgesOptionalTimesCountEvenAtZero) {
  pb::EdgeRecord edge{.edge_uuid = kUuid, .etype = etypes::kRelatesTo, .group_id = "g1"};
  edge.t_invalid_us = 0;
  const auto entries = index_entries_for_edge(1, edge);
  EXPECT_THAT(index_ids(entries), ElementsAre(14, 19));
  EXPECT_EQ(ByteView(entries[1]), hex_bytes("00000001 0013 04 8000000000000000 01") + kUuid);

  edge.etype = etypes::kMentions;
  EXPECT_THAT(index_ids(index_entries_for_edge(1, edge)), ElementsAre(20));
}

TEST(RangeIndex, ADiffHoldsOnlyTheEntriesThatChanged) {
  pb::EdgeRecord edge{
      .edge_uuid = kUuid, .etype = etypes::kRelatesTo, .name = "A", .group_id = "g"};
  edge.t_valid_us = 5;
  const auto before = index_entries_for_edge(1, edge);
  edge.name = "B";
  edge.t_valid_us.reset();
  edge.t_expired_us = 9;
  const EntryDiff diff = entry_diff(before, index_entries_for_edge(1, edge));
  EXPECT_THAT(index_ids(diff.to_delete), ElementsAre(15, 17));
  EXPECT_THAT(index_ids(diff.to_add), ElementsAre(15, 18));
}

}  // namespace
}  // namespace kelbrant::graph
