// What Cypher changes, as the cases of testdata/writes.txt say, and the examples of docs/cypher.md.

#include <algorithm>

#include <fmt/core.h>

#include "base/random.h"
#include "base/testing/fault_file_system.h"
#include "base/testing/test.h"
#include "base/testing/text_cases.h"
#include "exec/outcome.h"
#include "exec/testing/graph_fixture.h"
#include "exec/testing/scripts.h"
#include "storage/testing/test_store.h"

namespace kelbrant::exec {
namespace {

// The examples build on one another.
TEST(Documentation, TheExamplesGiveWhatIsPrintedUnderThem) {
  const TempDir dir;
  const auto engine = must(Engine::open(dir.path()));
  check_text_cases("docs/cypher.md", [&](std::string_view script) -> std::string {
    const Result<ExecOutcome> outcome = engine->execute(script);
    if (!outcome) return outcome.error().message();
    const std::string answer = shown(Table{outcome->columns, outcome->rows});
    return answer.empty() ? "done" : answer;
  });
}

TEST(Writes, ScriptsChangeTheGraph) {
  check_text_cases("src/exec/testdata/writes.txt", [](std::string_view input) {
    FaultFileSystem disk(test_seed());
    return answers(*must(Engine::open("/shard", {}, disk)), input);
  });
}

TEST(Fulltext, ScriptsSearchByWords) {
  check_text_cases("src/exec/testdata/fulltext.txt", [](std::string_view input) {
    FaultFileSystem disk(test_seed());
    return answers(*must(Engine::open("/shard", {}, disk)), input);
  });
}

// What the graph consists of: its records, what is derived from them, and the vectors.
storage::ShardRows graph_rows(const Engine& engine) {
  using storage::Cf;
  constexpr Cf kFamilies[] = {Cf::kGNode,  Cf::kGEdge,  Cf::kGOut, Cf::kGIn,
                              Cf::kXLabel, Cf::kXRange, Cf::kVVec, Cf::kTPost};
  storage::ShardRows rows = storage::shard_rows(engine.store(), engine.shard());
  std::erase_if(rows, [&](const auto& row) {
    return std::ranges::find(kFamilies, row.first.first) == std::end(kFamilies);
  });
  return rows;
}

// A statement on one or two of a handful of elements.
std::string random_statement(Random& random) {
  const char a = static_cast<char>('a' + random.below(4));
  const char b = static_cast<char>('a' + random.below(4));
  const char r = static_cast<char>('r' + random.below(3));
  const uint64_t x = random.below(100);
  switch (random.below(12)) {
    case 0:
      return fmt::format("CREATE (n:Entity {{uuid: ${}, name: 'Name {}', x: {}}})", a, x, x);
    case 1:
      return fmt::format("MERGE (n:Saga {{uuid: ${}}}) SET n.x = {}, n:Entity", a, x);
    case 2:
      return fmt::format("MATCH (n {{uuid: ${}}}) SET n.x = n.x + {}", a, x);
    case 3:
      return fmt::format("MATCH (n {{uuid: ${}}}) SET n = {{name: 'New {}'}}", a, x);
    case 4:
      return fmt::format("MATCH (n {{uuid: ${}}}) DELETE n", a);
    case 5:
      return fmt::format("MATCH (n {{uuid: ${}}}) DETACH DELETE n", a);
    case 6:
      return fmt::format("MATCH ()-[r {{uuid: ${}}}]->() DELETE r", r);
    case 7:
      return fmt::format("MATCH ()-[r {{uuid: ${}}}]->() SET r.fact = 'Fact {}'", r, x);
    case 8:
      return fmt::format(
          "MATCH (n {{uuid: ${}}}) CALL db.create.setNodeVectorProperty(n, 'name_embedding', [{}])",
          a, x);
    case 9:
      return fmt::format("CREATE (a {{uuid: ${}}})<-[r:R {{uuid: ${}, x: {}}}]-(b {{uuid: ${}}})",
                         a, r, x, b);
    default:
      return fmt::format(
          "MATCH (a {{uuid: ${}}}) MATCH (b {{uuid: ${}}}) MERGE (a)-[r:R {{uuid: ${}}}]->(b)", a,
          b, r);
  }
}

// A script has the same effect as its statements one by one, as long as they look for elements by
// their uuids.
TEST(Writes, AScriptDoesWhatItsStatementsDo) {
  FaultFileSystem disk(test_seed());
  const auto one_by_one = must(Engine::open("/one", {}, disk));
  const auto at_once = must(Engine::open("/all", {}, disk));
  Random random(test_seed());
  for (int round = 0; round < 150; ++round) {
    std::string script;
    for (uint64_t left = random.between(2, 15); left > 0; --left) {
      const std::string statement = random_statement(random);
      if (answers(*one_by_one, statement).find(" rows, ") == std::string::npos) continue;
      script += (script.empty() ? "" : "; ") + statement;
    }
    if (script.empty()) continue;
    ASSERT_THAT(answers(*at_once, script), testing::HasSubstr(" rows, ")) << script;
    ASSERT_TRUE(graph_rows(*at_once) == graph_rows(*one_by_one)) << script;
  }
}

// A copy of a relationship goes from the shard of its source's group to that of its target's. What
// lies on a shard where neither group belongs keeps together there. Tenants send none, as the other
// shard would not check whose node has the target's uuid there.
TEST(Writes, OnlyRelationshipsToGroupsOfOtherShardsAreCopied) {
  struct Homes final : ShardRouter {
    uint32_t owner_shard(std::string_view group) const override { return group == "home" ? 0 : 7; }
    uint64_t routing_epoch() const override { return 1; }
    std::string node_address(uint64_t) const override { return ""; }
  };
  const TempDir dir;
  const auto engine = must(Engine::open(dir.path(), {.router = std::make_shared<Homes>()}));
  const auto copies = [&] {
    return std::ranges::count_if(
        storage::shard_rows(engine->store(), engine->shard()),
        [](const auto& row) { return row.first.first == storage::Cf::kSOutbox; });
  };
  const ScriptOptions tenant{
      .scope = {{storage::AclTag::group_for("home"), storage::AclTag::group_for("away")}}};
  const struct {
    std::string_view from;
    std::string_view to;
    ScriptOptions caller;
    int copies;
  } cases[] = {{"home", "away", {}, 1},
               {"home", "home", {}, 0},
               {"away", "home", {}, 0},
               {"away", "away", {}, 0},
               {"home", "away", tenant, 0}};
  for (const auto& [from, to, caller, expected] : cases) {
    SCOPED_TRACE(fmt::format("{} to {}", from, to));
    const auto before = copies();
    must(engine->execute(
        fmt::format("CREATE (:X {{uuid: '00000000-0000-4000-8000-000000000001', group_id: '{}'}})"
                    "-[:R {{uuid: '00000000-0000-4000-8000-000000000003', group_id: '{}'}}]->"
                    "(:Y {{uuid: '00000000-0000-4000-8000-000000000002', group_id: '{}'}})",
                    from, from, to),
        {}, caller));
    must(engine->execute("MATCH (:X)-[r:R]->() SET r.x = 1", {}, caller));
    // Each change is sent, too.
    EXPECT_EQ(copies() - before, 2 * expected);
    // Here both ends are known.
    EXPECT_EQ(must(engine->execute("MATCH (:Y)<-[r:R]-(:X) RETURN r")).rows.size(), 1);
    EXPECT_FALSE(engine->execute("MATCH (y:Y) DELETE y"));
    must(engine->execute("MATCH (n) DETACH DELETE n", {}, caller));
  }
}

TEST(Fulltext, ANodeThatMovesToAnotherGroupIsFoundOnlyThere) {
  const TempDir dir;
  const auto engine = must(Engine::open(dir.path()));
  const auto found = [&](std::string_view group) {
    const ScriptOptions options{.scope = {{storage::AclTag::group_for(group)}}};
    return must(engine->execute("CALL db.index.fulltext.queryNodes('episode_content', 'apple', "
                                "{limit: 9}) YIELD score RETURN score",
                                {}, options))
        .rows.size();
  };
  must(
      engine->execute("CREATE (:Episodic {uuid: '00000000-0000-4000-8000-000000000001', "
                      "content: 'red apple', group_id: 'g1'})"));
  EXPECT_EQ(found("g1"), 1U);
  EXPECT_EQ(found("g2"), 0U);
  must(engine->execute(
      "MATCH (n {uuid: '00000000-0000-4000-8000-000000000001'}) SET n.group_id = 'g2'"));
  EXPECT_EQ(found("g1"), 0U);
  EXPECT_EQ(found("g2"), 1U);
}

}  // namespace
}  // namespace kelbrant::exec
