#include "service/testing/test_node.h"
#include "storage/keys.h"
#include "storage/testing/samples.h"
#include "storage/uuid.h"

namespace kelbrant::service {
namespace {

using Memory = pb::MemoryService;
using testing::ElementsAre;
using testing::IsEmpty;

class GoalMethods : public NodeTest {
 protected:
  std::vector<std::string> titles(const std::string& group, const std::string& status = "") const {
    std::vector<std::string> titles;
    for (const auto& goal : must(node.call(Memory::kListGoals, {group, status})).goals) {
      titles.push_back(goal.title);
    }
    return titles;
  }
};

TEST_F(GoalMethods, AKeyNamesOneGoalOfAGroup) {
  EXPECT_THAT(titles("g"), IsEmpty());
  const pb::GoalInfo first =
      must(node.call(Memory::kUpsertGoal,
                     {"g", "trip", "Plan the trip", "open", {{"owner", "Ada"}, {"status", "x"}}}));
  EXPECT_EQ(first.status, "open");
  EXPECT_EQ(first.goal_id, "trip");
  EXPECT_EQ(first.attributes, (wire::Map<std::string, std::string>{{"owner", "Ada"}}));

  const pb::GoalInfo second =
      must(node.call(Memory::kUpsertGoal, {"g", "trip", "Go", "done", {{"place", "Rome"}}}));
  EXPECT_EQ(second.goal_uuid, first.goal_uuid);
  EXPECT_EQ(second.attributes, (wire::Map<std::string, std::string>{{"place", "Rome"}}));
  const pb::GoalInfo other = must(node.call(Memory::kUpsertGoal, {"h", "trip", "Stay", "open"}));
  EXPECT_NE(other.goal_uuid, first.goal_uuid);

  EXPECT_THAT(titles("g"), ElementsAre("Go"));
  EXPECT_THAT(titles("g", "done"), ElementsAre("Go"));
  EXPECT_THAT(titles("g", "Done"), IsEmpty());
}

TEST_F(GoalMethods, AStatusChangesAlone) {
  const pb::GoalInfo goal =
      must(node.call(Memory::kUpsertGoal, {"g", "trip", "Go", "open", {{"place", "Rome"}}}));
  const std::string uuid = storage::uuid_text(*storage::Uuid16::from_bytes(goal.goal_uuid));
  must(node.cypher("MATCH (n {uuid: $uuid}) SET n.days = 3", {{"uuid", uuid}}));

  pb::GoalInfo expected = goal;
  expected.status = "done";
  EXPECT_EQ(must(node.call(Memory::kUpdateGoalStatus, {"g", goal.goal_uuid, "done"})), expected);
  EXPECT_THAT(must(node.cypher("MATCH (n {uuid: $uuid}) RETURN n.days", {{"uuid", uuid}})),
              ElementsAre("Int(3)"));
  EXPECT_EQ(error_text(node.call(Memory::kUpdateGoalStatus, {"g", Bytes(16, 'x'), "done"})),
            "NOT_FOUND: UpdateGoalStatus: no goal exists with that uuid");

  // The right to change goals shows no other memories.
  must(node.cypher("CREATE (:Entity {uuid: $uuid, group_id: 'g', secret: 'x'})",
                   {{"uuid", storage::uuid_text(storage::numbered_uuid(1))}}));
  EXPECT_EQ(error_text(node.call(Memory::kUpdateGoalStatus,
                                 {"g", storage::numbered_uuid(1).to_bytes(), "done"})),
            "NOT_FOUND: UpdateGoalStatus: no goal exists with that uuid");
}

// Whoever is told of a failure writes the same again.
TEST_F(GoalMethods, AreStoredAlthoughVectorIndexesCannotFollow) {
  const exec::Engine& engine = node.engine();
  must(node.call(Memory::kUpsertGoal, {"g", "trip", "Go", "open"}));
  must(node.cypher("MATCH (n) CALL db.create.setNodeVectorProperty(n, 'name_embedding', [3, 4])"));
  rivize::Txn txn = engine.store().begin();
  const storage::Key damaged =
      storage::keys::vlog_key(engine.shard(), engine.status().applied() + 1, 0xffff);
  must(txn.put(engine.store()[storage::Cf::kVLog], damaged, "\xff"));
  must(txn.commit());
  EXPECT_OK(node.call(Memory::kUpsertGoal, {"g", "trip", "Stay", "open"}));
  EXPECT_THAT(titles("g"), ElementsAre("Stay"));
}

}  // namespace
}  // namespace kelbrant::service
