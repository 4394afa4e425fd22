#include "graph/names.h"

#include "base/testing/test.h"

namespace kelbrant::graph {
namespace {

using testing::ElementsAre;

TEST(Names, OfTheNodeItselfHaveTheirIdsToThemselves) {
  EXPECT_EQ(label_id("Entity"), 1);
  EXPECT_EQ(label_id("Session"), 13);
  EXPECT_EQ(etype_id("RELATES_TO"), 1);
  EXPECT_EQ(etype_id("SUPERSEDES"), 13);
  // It is stored.
  EXPECT_EQ(label_id("Person"), 64192);
  for (int i = 0; i < 100'000; ++i) ASSERT_GE(label_id(std::to_string(i)), 256);
}

TEST(Names, TellApartWhatHasOneId) {
  std::string other = "0";
  for (int i = 1; label_id(other) != label_id("Person"); ++i) other = std::to_string(i);

  pb::NodeRecord node;
  for (const std::string_view label : {"Person", "Entity"}) add_label(node, label);
  EXPECT_TRUE(has_label(node, "Person"));
  EXPECT_TRUE(has_label(node, "Entity"));
  EXPECT_FALSE(has_label(node, other));
  add_label(node, other);
  EXPECT_TRUE(has_label(node, other));
  EXPECT_THAT(label_names(node), ElementsAre("Person", "Entity", other));

  pb::EdgeRecord edge;
  set_etype(edge, "Person");
  EXPECT_TRUE(has_etype(edge, "Person"));
  EXPECT_FALSE(has_etype(edge, other));
  EXPECT_EQ(etype_name(edge), "Person");
  set_etype(edge, "MENTIONS");
  EXPECT_EQ(edge, pb::EdgeRecord{.etype = etypes::kMentions});
  EXPECT_EQ(etype_name(edge), "MENTIONS");
}

}  // namespace
}  // namespace kelbrant::graph
