#include <map>

#include "base/clock.h"
#include "base/text/event_time.h"
#include "dream/learning/search_learning.h"
#include "dream/learning/stats_buffer.h"
#include "service/testing/test_node.h"
#include "storage/testing/samples.h"
#include "storage/uuid.h"

namespace kelbrant::service {
namespace {

using Memory = pb::MemoryService;
using Query = pb::QueryService;
using graph::AclTag;
using graph::Uuid16;
using storage::numbered_uuid;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

std::string text_of(uint64_t number) { return storage::uuid_text(numbered_uuid(number)); }

pb::SearchRequest by_words(std::string query, std::string index = "node_name_and_summary",
                           std::vector<std::string> groups = {"g1"}) {
  return {.group_ids = std::move(groups),
          .query = std::move(query),
          .recipe = pb::SearchRecipe{
              .retrievers = {{.kind = pb::RetrieverKind::kBm25, .index = std::move(index)}}}};
}

class Search : public testing::Test {
 protected:
  void put_node(uint64_t number, std::string_view group, std::string_view name) {
    must(
        node.cypher("CREATE (:Entity {uuid: $u, group_id: $g, name: $n})",
                    {{"u", text_of(number)}, {"g", std::string(group)}, {"n", std::string(name)}}));
  }

  std::vector<std::string> found(const pb::SearchRequest& request, const Caller& caller = {}) {
    std::vector<std::string> uuids;
    for (const auto& result : must(node.call(Query::kSearch, request, caller)).results) {
      uuids.push_back(result.uuid);
    }
    return uuids;
  }

  TempDir dir;
  const std::shared_ptr<dream::SearchLearning> learning = std::make_shared<dream::SearchLearning>();
  const std::shared_ptr<dream::StatsBuffer> stats = std::make_shared<dream::StatsBuffer>();
  TestNode node{dir.path(), {.stats = stats, .learning = learning}};
};

TEST_F(Search, FindsOnlyInTheGroupsThatAreNamed) {
  put_node(1, "g1", "apple");
  put_node(2, "g2", "apple");
  EXPECT_THAT(found(by_words("apple")), ElementsAre(text_of(1)));
  EXPECT_THAT(found(by_words("apple", "node_name_and_summary", {"g1", "g2"})),
              ElementsAre(text_of(1), text_of(2)));
  EXPECT_THAT(found(by_words("apple", "node_name_and_summary", {})),
              ElementsAre(text_of(1), text_of(2)));
  EXPECT_THAT(found(by_words("apple", "node_name_and_summary", {}), Caller::reader("g1")),
              ElementsAre(text_of(1)));
  EXPECT_EQ(
      error_text(node.call(Query::kSearch, by_words("apple", "node_name_and_summary", {"g1", "g2"}),
                           Caller::reader("g1"))),
      "PERMISSION_DENIED: Search: the caller's capability does not cover this group");
}

TEST_F(Search, LooksAtTheTimeThatTheQuestionNames) {
  const auto put = [&](uint64_t number, const char* time) {
    const std::string us = std::to_string(resolve_event_time(time, 0)->at_us);
    must(node.cypher(
        "CREATE (:Episodic {uuid: $turn, group_id: 'g1', content: 'we met', valid_at: " + us +
            "}), (:Entity {uuid: $a, group_id: 'g1'})-[:RELATES_TO {uuid: $fact, "
            "group_id: 'g1', fact: 'they met', valid_at: " +
            us + "}]->(:Entity {uuid: $b, group_id: 'g1'})",
        {{"fact", text_of(number)},
         {"turn", text_of(number + 10)},
         {"a", text_of(number + 20)},
         {"b", text_of(number + 30)}}));
  };
  put(1, "2024-03-31T23:00:00Z");
  put(2, "2024-04-01T00:00:00Z");
  EXPECT_THAT(found(by_words("who met in march 2024?", "edge_name_and_fact")),
              ElementsAre(text_of(1)));
  EXPECT_THAT(found(by_words("who met in january 2024?", "edge_name_and_fact")), SizeIs(2))
      << "rather than none";
  pb::SearchRequest both = by_words("who met in january 2024?", "edge_name_and_fact");
  both.recipe->retrievers.push_back(by_words("", "episode_content").recipe->retrievers.front());
  EXPECT_THAT(found(both), SizeIs(4));
  EXPECT_THAT(found(by_words("who met in march 2024?", "episode_content")), SizeIs(2))
      << "things are also told later";
  pb::SearchRequest now = by_words("who met in march 2024?", "edge_name_and_fact");
  now.filters = pb::Filters();
  EXPECT_EQ(found(now).size(), 2);

  // What has faded since was true then, and is no longer.
  must(node.cypher("MATCH ()-[f {uuid: $u}]->() SET f.fact = 'they danced', f.expired_at = 1800",
                   {{"u", text_of(1)}}));
  EXPECT_THAT(found(by_words("who danced in march 2024?", "edge_name_and_fact")), SizeIs(1));
  EXPECT_THAT(found(by_words("who is dancing now?", "edge_name_and_fact")), IsEmpty());
}

TEST_F(Search, RefusesWhatItCannotDo) {
  EXPECT_EQ(error_text(node.call(Query::kSearch, {.group_ids = {"g1"}, .query = "x"})),
            "INVALID_ARGUMENT: a recipe is required");
  EXPECT_EQ(error_text(node.call(Query::kSearch, by_words("x", "title"))),
            "INVALID_ARGUMENT: BM25 retriever names an unknown fulltext index 'title'");
}

TEST_F(Search, ASessionGoesOnFromItsLastResults) {
  put_node(1, "g1", "apple");
  put_node(2, "g1", "pear");
  for (const char* query : {"apple", "pear"}) {
    pb::SearchRequest request = by_words(query);
    request.session_id = "s1";
    ASSERT_EQ(found(request).size(), 1);
  }
  const auto steps = learning->transitions.drain();
  ASSERT_EQ(steps.size(), 1);
  EXPECT_EQ(std::pair(steps[0].from, steps[0].to), std::pair(numbered_uuid(1), numbered_uuid(2)));

  const pb::PutPTransM followed{numbered_uuid(2).to_bytes(), numbered_uuid(1).to_bytes(), 1};
  must(node.engine().commit(
      exec::CommitMode::kBackground,
      {.shard_id = node.engine().shard(), .effects = {pb::Effect::put_p_trans_m(followed)}}));
  pb::SearchRequest more = by_words("");
  more.recipe->retrievers = {{.kind = pb::RetrieverKind::kPas}};
  EXPECT_THAT(found(more), IsEmpty());
  more.session_id = "s1";
  EXPECT_THAT(found(more), ElementsAre(text_of(1)));
}

TEST_F(Search, WhatIsFoundOrReadCountsAsUsed) {
  put_node(1, "g1", "apple pie");
  put_node(2, "g1", "apple");
  stats->drain_accesses();
  ASSERT_EQ(found(by_words("apple")).size(), 2);
  const auto pairs = learning->pairs.drain();
  ASSERT_EQ(pairs.size(), 1);
  EXPECT_EQ(std::pair(pairs[0].a, pairs[0].b), std::pair(numbered_uuid(1), numbered_uuid(2)));

  must(node.cypher("MATCH (n {uuid: $u}) RETURN [n]", {{"u", text_of(1)}}));
  std::map<Uuid16, uint64_t> uses;
  for (const auto& access : stats->drain_accesses()) uses[access.element] = access.access_count;
  EXPECT_THAT(uses, ElementsAre(std::pair(numbered_uuid(1), 2), std::pair(numbered_uuid(2), 1)));
}

TEST_F(Search, OnlyResultsOfLearnedSearchesCanBeRated) {
  put_node(1, "g1", "apple");
  const auto rate = [&](std::vector<std::string> groups, std::string uuid) {
    const auto reply =
        node.call(Memory::kFeedback,
                  {.group_ids = std::move(groups), .result_uuid = std::move(uuid), .useful = true});
    return reply ? std::string(reply->applied ? "applied" : "ignored") : error_text(reply);
  };
  pb::SearchRequest request = by_words("apple");
  ASSERT_EQ(found(request).size(), 1);
  EXPECT_EQ(rate({"g1"}, text_of(1)), "ignored");
  request.recipe->reranker = pb::Reranker{.kind = pb::RerankerKind::kLearned};
  ASSERT_EQ(found(request).size(), 1);
  EXPECT_EQ(rate({"g1"}, text_of(1)), "applied");
  EXPECT_EQ(rate({"g2"}, text_of(1)), "ignored");
  EXPECT_EQ(rate({}, "abc"), "ignored");
  EXPECT_EQ(rate({"g1"}, "abc"), "INVALID_ARGUMENT: result_uuid 'abc' is not a uuid");
}

// One pack, mounted into every group.

}  // namespace
}  // namespace kelbrant::service
