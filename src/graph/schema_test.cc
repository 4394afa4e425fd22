#include "graph/schema.h"

#include "graph/testing/shard_fixture.h"

namespace kelbrant::graph {
namespace {

using Assignments = SchemaRegistry::Assignments;
using Interned = SchemaRegistry::Interned;

constexpr std::string_view kConflict =
    "invalid effects batch: schema assignment conflicts with the stored map";

class Schema : public ShardTest {
 protected:
  SchemaRegistry load() const { return must(in_txn(SchemaRegistry::load)); }
  Result<> persist(const Assignments& labels, const Assignments& etypes) const {
    return in_txn(SchemaRegistry::persist_interned, labels, etypes);
  }

  const Key key = keys::meta_key(kShard, storage::MetaTag::kSchemaMap);
};

TEST_F(Schema, KnowsTheBuiltInNames) {
  SchemaRegistry registry = load();
  const char* const labels[] = {"Entity", "Episodic", "Community", "Saga", "Review"};
  const char* const etypes[] = {"RELATES_TO", "MENTIONS", "HAS_MEMBER", "HAS_EPISODE",
                                "NEXT_EPISODE"};
  for (uint32_t id = 1; id <= 5; ++id) {
    EXPECT_EQ(registry.intern_label(labels[id - 1]), (Interned{id, false}));
    EXPECT_EQ(registry.intern_etype(etypes[id - 1]), (Interned{id, false}));
    EXPECT_EQ(registry.label_name(id), labels[id - 1]);
    EXPECT_EQ(registry.etype_name(id), etypes[id - 1]);
  }
  EXPECT_EQ(registry.label_id("entity"), std::nullopt);
  EXPECT_EQ(registry.etype_id("Entity"), std::nullopt);
  EXPECT_EQ(registry.to_schema_map(), pb::SchemaMap());
}

TEST_F(Schema, LabelsAndEdgeTypesDrawFromOneCounter) {
  SchemaRegistry registry = load();
  EXPECT_EQ(registry.intern_label("Topic"), (Interned{6, true}));
  EXPECT_EQ(registry.intern_etype("Topic"), (Interned{7, true}));
  EXPECT_EQ(registry.intern_label("Topic"), (Interned{6, false}));
  EXPECT_EQ(registry.intern_label(""), (Interned{8, true}));
  EXPECT_EQ(load().next_custom_id(), 6);

  ASSERT_OK(persist({{"Topic", 6}}, {{"Topic", 7}}));
  const SchemaRegistry stored = load();
  EXPECT_EQ(stored.label_id("Topic"), 6);
  EXPECT_EQ(stored.etype_id("Topic"), 7);
  EXPECT_EQ(stored.etype_name(7), "Topic");
  EXPECT_EQ(stored.label_name(7), std::nullopt);
  EXPECT_EQ(stored.next_custom_id(), 8);
}

TEST_F(Schema, RefusesTheSecondOfTwoBatchesBuiltFromOneView) {
  SchemaRegistry first = load();
  SchemaRegistry second = load();
  ASSERT_EQ(first.intern_etype("A").id, 6);
  ASSERT_EQ(second.intern_etype("B").id, 6);

  ASSERT_OK(persist({}, first.to_schema_map().etypes));
  EXPECT_EQ(error_text(persist({}, second.to_schema_map().etypes)), kConflict);
  EXPECT_EQ(load().to_schema_map(), (pb::SchemaMap{.etypes = {{"A", 6}}}));
}

TEST_F(Schema, AContradictionWritesNothing) {
  ASSERT_OK(persist({{"Topic", 6}}, {{"KNOWS", 7}}));
  const auto before = store.get(Cf::kSMeta, key);
  const std::pair<Assignments, Assignments> cases[] = {
      {{{"Topic", 8}}, {}},       {{{"Other", 6}}, {}},
      {{{"Entity", 8}}, {}},      {{{"Other", 1}}, {}},
      {{}, {{"MENTIONS", 8}}},    {{}, {{"OTHER", 5}}},
      {{{"A", 8}, {"B", 8}}, {}}, {{{"Fine", 8}}, {{"KNOWS", 9}}},
  };
  for (const auto& [labels, etypes] : cases) {
    SCOPED_TRACE((pb::SchemaMap{.labels = labels, .etypes = etypes}));
    EXPECT_EQ(error_text(persist(labels, etypes)), kConflict);
    EXPECT_EQ(store.get(Cf::kSMeta, key), before);
  }

  // Neither a repetition nor an id of the other namespace is one.
  ASSERT_OK(persist({{"Entity", 1}, {"Place", 7}, {"Topic", 6}}, {}));
  EXPECT_EQ(load().to_schema_map().labels, (Assignments{{"Place", 7}, {"Topic", 6}}));
}

TEST_F(Schema, ReadsTheOlderLayoutAndWritesTheNewer) {
  put_record(Cf::kSMeta, key,
             pb::SchemaMap{.entries = {{"Old", 5}, {"Place", 9}, {"Topic", 6}},
                           .labels = {{"Place", 12}}});
  const Assignments labels = {{"Place", 12}, {"Topic", 6}};
  EXPECT_EQ(load().to_schema_map(), pb::SchemaMap{.labels = labels});

  ASSERT_OK(persist({}, {{"KNOWS", 13}}));
  EXPECT_EQ(store.get(Cf::kSMeta, key),
            wire::encode(pb::SchemaMap{.labels = labels, .etypes = {{"KNOWS", 13}}}));
}

TEST_F(Schema, AnUndecodableMapIsNeverReplaced) {
  store.put(Cf::kSMeta, key, kUndecodable);
  EXPECT_EQ(error_kind(in_txn(SchemaRegistry::load)), GraphError::Kind::kDecode);
  EXPECT_EQ(error_kind(persist({{"Topic", 6}}, {})), GraphError::Kind::kDecode);
  EXPECT_OK(persist({}, {}));
  EXPECT_EQ(store.get(Cf::kSMeta, key), kUndecodable);
}

}  // namespace
}  // namespace kelbrant::graph
