#include "graph/text/fields.h"

#include "base/testing/test.h"
#include "graph/builtins/names.h"

namespace kelbrant::graph::fields {
namespace {

using pb::PValue;

PValue text(std::string value) { return PValue::string_value(std::move(value)); }
PValue list(std::vector<PValue> items) { return PValue::list_value({.items = std::move(items)}); }

TEST(Fields, TheFirstKnownLabelChoosesANodesText) {
  pb::NodeRecord node{.name = "Ada", .summary = "a countess"};
  node.attributes = {{"aliases", list({text("A.L."), text(""), PValue::int_value(7), text("AAL")})},
                     {"content", text("said")},
                     {"perspective", text("critic")},
                     {"source", PValue::int_value(3)},
                     {"source_description", text("a letter")}};
  const std::pair<std::vector<uint32_t>, std::optional<Document>> cases[] = {
      {{labels::kEntity, labels::kEpisodic}, Document{kEpisodeContent, "said a letter"}},
      {{labels::kReview, labels::kCommunity, labels::kEntity},
       Document{kNodeNameAndSummary, "Ada a countess A.L. AAL"}},
      {{labels::kReview, labels::kCommunity}, Document{kCommunityName, "Ada"}},
      {{300, labels::kReview}, Document{kReviewContent, "Ada said critic"}},
      {{labels::kSaga}, std::nullopt},
      {{}, std::nullopt},
  };
  for (const auto& [ids, expected] : cases) {
    node.labels = ids;
    EXPECT_EQ(extract(&node), expected) << testing::PrintToString(ids);
  }
}

TEST(Fields, AliasesCountOnlyAsAValidList) {
  for (const PValue& aliases : {text("A.L."), list({text("A.L."), PValue()})}) {
    const pb::NodeRecord node{.labels = {labels::kEntity}, .attributes = {{"aliases", aliases}}};
    EXPECT_EQ(extract(&node), (Document{kNodeNameAndSummary, ""}));
  }
}

TEST(Fields, OfEdgesOnlyFactsAreIndexed) {
  pb::EdgeRecord edge{.etype = etypes::kRelatesTo, .fact = "works at X"};
  EXPECT_EQ(extract(&edge), (Document{kEdgeNameAndFact, "works at X"}));
  edge.name = "WORKS_AT";
  EXPECT_EQ(extract(&edge), (Document{kEdgeNameAndFact, "WORKS_AT works at X"}));
  edge.etype = etypes::kMentions;
  EXPECT_EQ(extract(&edge), std::nullopt);
}

}  // namespace
}  // namespace kelbrant::graph::fields
