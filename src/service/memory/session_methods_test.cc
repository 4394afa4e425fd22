#include "graph/episode.h"
#include "graph/learning/access.h"
#include "service/testing/test_node.h"
#include "storage/uuid.h"

namespace kelbrant::service {
namespace {

using Memory = pb::MemoryService;

class SessionMethods : public NodeTest {};

TEST_F(SessionMethods, TheBufferHoldsTheLast64Turns) {
  for (int i = 0; i < 70; ++i) {
    must(node.call(Memory::kAddEpisode,
                   {.group_id = "g", .session_id = "s", .content = std::to_string(i)}));
  }
  const auto items =
      must(node.call(Memory::kGetSessionBuffer, {.group_id = "g", .session_id = "s"})).items;
  ASSERT_EQ(items.size(), 64);
  for (uint64_t i = 0; i < items.size(); ++i) {
    EXPECT_EQ(items[i].seq, 69 - i);
    EXPECT_EQ(items[i].message->content, std::to_string(69 - i));
    EXPECT_GT(items[i].attention, 0.5);
  }
}

TEST_F(SessionMethods, ARecordIsOpenedOnceAndClosed) {
  const auto create = [&](const std::string& group, int64_t max_age) {
    return must(node.call(Memory::kCreateSession, {group, "default", max_age}));
  };
  const pb::SessionInfo opened = create("alpha", -5);
  EXPECT_EQ(opened.session_uuid, graph::session_uuid_from_id("alpha", "default").to_bytes());
  EXPECT_EQ(opened.state, "open");
  EXPECT_EQ(opened.enrich_max_age_ms, 0);
  EXPECT_EQ(create("alpha", 7), opened);
  EXPECT_EQ(create("beta", 7).enrich_max_age_ms, 7);

  const pb::SessionInfo closed = must(node.call(Memory::kCloseSession, {"alpha", "default"}));
  EXPECT_EQ(closed.state, "closed");
  EXPECT_GE(closed.closed_at_us, opened.created_at_us);
  EXPECT_EQ(create("alpha", 7), closed);
  EXPECT_EQ(create("beta", 7).state, "open");

  EXPECT_EQ(error_text(node.call(Memory::kCloseSession, {"gamma", "default"})),
            "NOT_FOUND: CloseSession: no session default");
}

TEST_F(SessionMethods, ClosingMakesWhatIsInMindMoreImportant) {
  const std::string episode =
      must(node.call(Memory::kAddEpisode, {.group_id = "g", .session_id = "s", .content = "x"}))
          .episode_uuid;
  must(node.call(Memory::kCreateSession, {"g", "s"}));
  must(node.call(Memory::kCloseSession, {"g", "s"}));

  const storage::Store& store = node.engine().store();
  rivize::Txn txn = store.begin();
  const auto stats =
      must(graph::get_stats({txn, store, node.engine().shard()}, storage::group_digest("g"),
                            storage::parse_uuid(episode).value()));
  ASSERT_TRUE(stats);
  EXPECT_NEAR(stats->importance_promotion, 0.1, 0.05);
}

}  // namespace
}  // namespace kelbrant::service
