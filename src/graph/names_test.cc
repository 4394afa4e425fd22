#include "graph/names.h"

#include "graph/testing/shard_fixture.h"

namespace kelbrant::graph {
namespace {

using storage::SchemaRegistry;

TEST(Names, LabelsAndEdgeTypesDrawFromOneCounter) {
  pb::SchemaMap names;
  EXPECT_EQ(intern_label(names, "Review"), (Interned{5, false}));
  EXPECT_EQ(intern_etype(names, "NEXT_EPISODE"), (Interned{5, false}));
  EXPECT_EQ(names, pb::SchemaMap());
  EXPECT_EQ(intern_label(names, "Topic"), (Interned{6, true}));
  EXPECT_EQ(intern_etype(names, "Topic"), (Interned{7, true}));
  EXPECT_EQ(intern_label(names, "Topic"), (Interned{6, false}));
  EXPECT_EQ(intern_label(names, ""), (Interned{8, true}));
  EXPECT_EQ(names, (pb::SchemaMap{.labels = {{"", 8}, {"Topic", 6}}, .etypes = {{"Topic", 7}}}));
  EXPECT_EQ(new_names(names, {{"Saga", "C", "Topic", "A", "C"}}, {{"C"}}),
            (pb::SchemaMap{.labels = {{"A", 9}, {"C", 10}}, .etypes = {{"C", 11}}}));
}

TEST(Names, AreFoundByIdAndIdsByName) {
  SchemaRegistry names;
  EXPECT_EQ(names.label_id("Entity"), labels::kEntity);
  EXPECT_EQ(names.etype_name(etypes::kMentions), "MENTIONS");
  for (const std::string_view unknown : {"entity", "MENTIONS", "Topic"}) {
    EXPECT_EQ(names.label_id(unknown), SchemaRegistry::kUnknown);
  }
  names.add({.labels = {{"Topic", 6}}, .etypes = {{"Topic", 7}}});
  const std::string_view topic = *names.label_name(6);
  names.add({.labels = {{"Place", 8}, {"Topic", 6}}});
  EXPECT_EQ(topic, "Topic");
  EXPECT_EQ(names.label_id("Topic"), 6);
  EXPECT_EQ(names.etype_id("Topic"), 7);
  EXPECT_EQ(names.label_name(7), std::nullopt);
  EXPECT_EQ(names.label_name(SchemaRegistry::kUnknown), std::nullopt);
}

class StoredNames : public ShardTest {
 protected:
  const Key key = keys::meta_key(kShard, storage::MetaTag::kSchemaMap);
};

TEST_F(StoredNames, AreReadInTheirOlderFormToo) {
  put_record(Cf::kSMeta, key,
             pb::SchemaMap{.entries = {{"Old", 5}, {"Place", 9}, {"Topic", 6}},
                           .labels = {{"Place", 12}}});
  ASSERT_OK(load_names(*store, kShard));
  EXPECT_EQ(store->names().label_id("Topic"), 6);
  EXPECT_EQ(store->names().label_id("Place"), 12);
  EXPECT_EQ(store->names().label_id("Old"), SchemaRegistry::kUnknown);

  store.put(Cf::kSMeta, key, kUndecodable);
  EXPECT_EQ(error_code(load_names(*store, kShard)), Error::kDamaged);
}

}  // namespace
}  // namespace kelbrant::graph
