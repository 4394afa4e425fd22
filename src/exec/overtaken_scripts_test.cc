// Scripts that other writers overtake while they compute.

#include <map>
#include <mutex>
#include <set>
#include <thread>

#include <fmt/core.h>

#include "base/random.h"
#include "base/testing/fault_file_system.h"
#include "base/testing/test.h"
#include "exec/engine.h"
#include "exec/outcome.h"
#include "exec/testing/scripts.h"
#include "graph/records.h"
#include "storage/scan.h"
#include "storage/testing/samples.h"
#include "storage/uuid.h"

namespace kelbrant::exec {
namespace {

using storage::numbered_uuid;
using testing::HasSubstr;

// Simulates an overtaking writer: runs a script whenever another one stages a relationship.
struct Intruder final : ShardRouter {
  uint32_t owner_shard(std::string_view) const override {
    if (!engine) return 0;
    ++visits;
    Engine& here = *std::exchange(engine, nullptr);
    last_answer = answers(here, script);
    if (returns) engine = &here;
    return 0;
  }
  uint64_t routing_epoch() const override { return 1; }
  std::string node_address(uint64_t) const override { return ""; }

  mutable Engine* engine = nullptr;  // null: nobody overtakes
  std::string script;
  bool returns = false;
  mutable int visits = 0;
  mutable std::string last_answer;
};

class OvertakenScript : public testing::Test {
 protected:
  OvertakenScript() {
    run("CREATE ({uuid: $a, x: 1}), ({uuid: $b, x: 1, r: $r}), ({uuid: $c, x: 1, r: $s})");
  }

  std::string run(std::string_view script) { return answers(*engine_, script); }

  // The answer to a script that `meanwhile` overtakes, once or `again` and again.
  std::string run(std::string_view script, std::string_view meanwhile, bool again = false) {
    router_->script = meanwhile;
    router_->returns = again;
    router_->engine = engine_.get();
    const std::string answer = run(script);
    router_->engine = nullptr;
    return answer;
  }

  FaultFileSystem disk_{test_seed()};
  const std::shared_ptr<Intruder> router_ = std::make_shared<Intruder>();
  const std::shared_ptr<Engine> engine_ = must(Engine::open("/shard", {.router = router_}, disk_));
};

constexpr std::string_view kLink =
    "MATCH (a {uuid: $a}) MATCH (b {uuid: $b}) MERGE (a)-[r:R {uuid: $r}]->(b) "
    "SET a.x = a.x + 1 RETURN a.x, r";
constexpr std::string_view kGraph = "MATCH (n)-[r]->(m) RETURN n.x, m.x";

struct Case {
  std::string_view script;
  std::string_view meanwhile;
  std::string_view answer;
  std::string_view graph;
};

TEST_F(OvertakenScript, TakesNothingBackAndLeavesNothingHanging) {
  const Case cases[] = {
      // Records that the script has only read may change, and so may the end of a new relationship.
      {kLink, "MATCH (n {uuid: $c}) SET n.x = 5", "a.x | r\n2 | []\n", "n.x | m.x\n2 | 1\n"},
      {kLink, "MATCH (n {uuid: $b}) SET n.x = 5", "a.x | r\n2 | []\n", "n.x | m.x\n2 | 5\n"},
      {kLink, "MATCH (n {uuid: $a}) SET n.x = 5", "a.x | r\n6 | []\n", "n.x | m.x\n6 | 1\n"},
      {kLink, "MATCH (n {uuid: $b}) DELETE n", "a.x | r\n", "n.x | m.x\n"},
      {kLink, "MATCH (b {uuid: $b}) MATCH (c {uuid: $c}) MERGE (b)-[:OTHER {uuid: $r}]->(c)",
       "a.x | r\n2 | []\n", "n.x | m.x\n1 | 1\n"},
      {"MATCH (a {uuid: $a}) MATCH (b {uuid: $b}) MERGE (a)-[:R {uuid: $r}]->(a) DELETE b",
       "MATCH (b {uuid: $b}) MATCH (c {uuid: $c}) MERGE (b)-[:R {uuid: $s}]->(c)",
       "cannot delete node with existing relationships (use DETACH DELETE)\n",
       "n.x | m.x\n1 | 1\n"},
      // Both scripts add a new label.
      {"MATCH (a {uuid: $a}) SET a:First MERGE (a)-[:R {uuid: $r}]->(a)",
       "MATCH (b {uuid: $b}) SET b:Second", "1 rows, 1 created, 1 batches\n", "n.x | m.x\n1 | 1\n"},
  };
  for (const Case& each : cases) {
    SCOPED_TRACE(each.meanwhile);
    run("MATCH (n) DETACH DELETE n");
    run("CREATE ({uuid: $a, x: 1}), ({uuid: $b, x: 1}), ({uuid: $c, x: 1})");
    EXPECT_EQ(run(each.script, each.meanwhile), each.answer);
    EXPECT_THAT(router_->last_answer, HasSubstr(" rows, "));
    EXPECT_EQ(run(kGraph), each.graph);
  }
  EXPECT_EQ(run("MATCH (n:First) RETURN n.x; MATCH (n:Second) RETURN n.x"), "n.x\n1\n");
}

TEST_F(OvertakenScript, GivesUpOnWhatOthersKeepChanging) {
  EXPECT_THAT(run(kLink, "MATCH (n {uuid: $a}) SET n.x = n.x + 10", true),
              HasSubstr("CALL { … } IN TRANSACTIONS"));
  EXPECT_GT(router_->visits, 1);
  EXPECT_EQ(run("MATCH (n {uuid: $a}) RETURN n.x"),
            fmt::format("n.x\n{}\n", 1 + 10 * router_->visits));
  EXPECT_EQ(run(kGraph), "n.x | m.x\n");
}

// Each chunk begins with the newest state of the store.
TEST_F(OvertakenScript, RepeatsOnlyTheChunkAtHand) {
  constexpr std::string_view kChunks =
      "MATCH (n) WHERE n.r <> '' WITH n ORDER BY n.uuid CALL (n) { SET n.x = n.x + 1 "
      "MERGE (n)-[:R {uuid: n.r}]->(n) } IN TRANSACTIONS OF 1 ROWS";
  EXPECT_EQ(run(kChunks, "MATCH (n) SET n.x = n.x + 10"), "0 rows, 2 created, 2 batches\n");
  EXPECT_EQ(run("MATCH (n) RETURN n.x ORDER BY n.uuid"), "n.x\n11\n12\n12\n");

  run("MATCH ()-[r]->() DELETE r");
  EXPECT_EQ(run(kChunks, "MATCH (n {uuid: $c}) DELETE n"), "0 rows, 1 created, 1 batches\n");
  EXPECT_EQ(run("MATCH (n) RETURN n.x ORDER BY n.uuid"), "n.x\n11\n13\n");

  // Names that were added before the chunk keep their ids, in whatever order they were added.
  EXPECT_EQ(run("MATCH (a {uuid: $a}) MERGE (a)-[:Z {uuid: $t}]->(a) SET a:Y:X;"
                "MATCH (b {uuid: $b}) CALL (b) { SET b.x = b.x + 1 } IN TRANSACTIONS OF 1 ROWS",
                "MATCH (n {uuid: $b}) SET n.x = 20"),
            "0 rows, 0 created, 2 batches\n");
  EXPECT_EQ(run("MATCH (n:X)-[:Z]->(:Y) MATCH (b {uuid: $b}) RETURN b.x"), "b.x\n21\n");
}

// --- With real threads ---

class Crowd {
 public:
  explicit Crowd(Engine& engine) : engine_(engine) {
    for (uint64_t i = 0; i < kCounters; ++i) {
      run("CREATE ({uuid: $n, x: 0})", {{"n", uuid(100 + i)}});
    }
  }

  // Runs this many scripts, quick ones and slow ones.
  void work(uint64_t seed, int scripts) {
    Random random(seed);
    for (; scripts > 0; --scripts) {
      const uint64_t size = random.one_in(10) ? random.below(900) : 1;
      Params params{{"work", Value(Value::List(size, Value(1)))},
                    {"a", uuid(random.below(3))},
                    {"b", uuid(random.below(3))},
                    {"r", Value(storage::uuid_text(storage::random_uuid()))}};
      switch (random.below(6)) {
        case 0:
        case 1:
          count(random.below(kCounters), params);
          break;
        case 2:
          merge(random.below(20), params);
          break;
        case 3:
          run("MERGE (a {uuid: $a}) MERGE (b {uuid: $b}) MERGE (a)-[:R {uuid: $r}]->(b)", params);
          break;
        case 4:
          run("MATCH (a {uuid: $a}) MATCH (b {uuid: $b}) UNWIND $work AS x UNWIND $work AS y "
              "WITH a, b, count(y) AS n MERGE (a)-[:R {uuid: $r}]->(b)",
              params);
          break;
        default:
          run("MATCH (a {uuid: $a}) UNWIND $work AS x UNWIND $work AS y "
              "WITH a, count(y) AS n DETACH DELETE a",
              params);
      }
    }
  }

  void check() {
    for (const auto& [counter, answers] : counted_) {
      EXPECT_EQ(*answers.begin(), 1);
      EXPECT_EQ(*answers.rbegin(), static_cast<int64_t>(answers.size()));
    }
    uint64_t edges = 0;
    rivize::Txn txn = engine_.store().begin();
    must(storage::scan_prefix(
        txn, engine_.store()[storage::Cf::kGEdge], storage::keys::shard_prefix(engine_.shard()),
        [&](ByteView key, ByteView) -> Result<> {
          const auto edge =
              must(graph::get_edge(engine_.at(txn), *storage::keys::uuid_from_key(key)));
          for (const Bytes* end : {&edge->src, &edge->dst}) {
            EXPECT_TRUE(must(graph::get_node(engine_.at(txn), Uuid16::load(end->data()))));
          }
          ++edges;
          return {};
        }));
    fmt::print("{} counted, {} merged, {} edges left, {} given up\n", counted_.size(),
               merged_.size(), edges, given_up_.load());
  }

 private:
  static constexpr uint64_t kCounters = 3;

  static Value uuid(uint64_t number) { return Value(storage::uuid_text(numbered_uuid(number))); }

  std::vector<Row> run(std::string_view script, const Params& params) {
    auto outcome = engine_.execute(script, params);
    if (outcome) return std::move(outcome->rows);
    EXPECT_THAT(outcome.error().message(), HasSubstr("IN TRANSACTIONS"));
    ++given_up_;
    return {};
  }

  // No two callers may be given the same number.
  void count(uint64_t counter, Params params) {
    params.insert_or_assign("n", uuid(100 + counter));
    for (const Row& row : run("MATCH (n {uuid: $n}) UNWIND $work AS x UNWIND $work AS y "
                              "WITH n, count(y) AS work SET n.x = n.x + 1 RETURN n.x",
                              params)) {
      const std::lock_guard lock(mutex_);
      EXPECT_TRUE(counted_[counter].insert(*row[0].as<int64_t>()).second) << *row[0].as<int64_t>();
    }
  }

  // The first MERGE creates the node; all others find it.
  void merge(uint64_t number, Params params) {
    params.insert_or_assign("n", uuid(200 + number));
    for (const Row& row : run("UNWIND $work AS x UNWIND $work AS y WITH count(y) AS work "
                              "MERGE (n {uuid: $n, made: $r}) RETURN n.made",
                              params)) {
      const std::lock_guard lock(mutex_);
      const std::string& by = *row[0].as<std::string>();
      EXPECT_EQ(merged_.try_emplace(number, by).first->second, by);
    }
  }

  Engine& engine_;
  std::mutex mutex_;
  std::map<uint64_t, std::set<int64_t>> counted_;
  std::map<uint64_t, std::string> merged_;
  std::atomic<int> given_up_ = 0;
};

TEST(ConcurrentScripts, LeaveWhatSomeOrderOfThemWould) {
  FaultFileSystem disk(test_seed());
  const auto engine = must(Engine::open("/shard", {}, disk));
  Crowd crowd(*engine);
  {
    std::vector<std::jthread> threads;
    for (uint64_t i = 0; i < 6; ++i) {
      threads.emplace_back([&, i] { crowd.work(test_seed() + i, 200); });
    }
  }
  crowd.check();
}

}  // namespace
}  // namespace kelbrant::exec
