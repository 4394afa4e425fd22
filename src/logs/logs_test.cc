#include <map>

#include "base/clock.h"
#include "base/testing/fault_file_system.h"
#include "base/testing/test.h"
#include "logs/debug_log.h"
#include "logs/event_pages.h"
#include "logs/memory_op_log.h"
#include "storage/testing/test_store.h"

namespace kelbrant::logs {
namespace {

using testing::ElementsAre;
using testing::EndsWith;
using testing::IsEmpty;
using testing::SizeIs;

constexpr uint64_t kNode = 7;

class DebugLogTest : public testing::Test {
 protected:
  std::vector<pb::DebugEvent> stored(std::optional<pb::LogFilter> filter = {}) const {
    return must(read_page(*store, kNode, EventFilter(std::move(filter)), {}, 100'000)).events;
  }

  // The writer has stored everything once it is gone.
  std::vector<pb::DebugEvent> finish() {
    log.reset();
    return stored();
  }

  FaultFileSystem disk{1};
  const std::shared_ptr<storage::LogStore> store =
      must(storage::LogStore::open("log", {storage::test_store_options().budget, &disk}));
  std::optional<DebugLog> log{std::in_place, kNode, store};
};

TEST_F(DebugLogTest, KeepsOnlyErrorsWhileCaptureIsOff) {
  log->emit({.title = "fine"});
  log->emit({.title = "broken", .status = DebugStatus::kError});
  log->configure(true, {});
  log->emit({.title = "watched"});
  const auto events = finish();
  EXPECT_THAT(events, ElementsAre(testing::Field(&pb::DebugEvent::title, "watched"),
                                  testing::Field(&pb::DebugEvent::title, "broken")));
  EXPECT_EQ(events[1].status, pb::DebugStatus::kError);
  EXPECT_EQ(events[1].node_id, kNode);
}

TEST_F(DebugLogTest, CutsTextsAtACharacterAndKeepsThePayload) {
  log->configure(true, {});
  log->emit({.title = std::string(2047, 'a') + "ä", .error = std::string(2048, 'b')});
  log->emit({.output_full = std::string((256 << 10) + 1, 'o')});
  const auto events = finish();
  EXPECT_EQ(events[1].title, std::string(2047, 'a') + "… [truncated]");
  EXPECT_EQ(events[1].error, std::string(2048, 'b'));
  EXPECT_FALSE(events[1].has_full_payload);
  ASSERT_TRUE(events[0].has_full_payload);
  const auto payload = must(wire::decode<pb::GetLogEventResponse>(
      *must(store->payload(*storage::Uuid16::from_bytes(events[0].event_id)))));
  EXPECT_EQ(payload.output_full, std::string(256 << 10, 'o') + "… [truncated]");
  EXPECT_THAT(payload.input_full, IsEmpty());
}

// `emit` returns at once, and live followers also see the events that the store drops.
TEST_F(DebugLogTest, DropsWhatASlowDiskLeavesNoRoomFor) {
  log->configure(true, {});
  size_t live = 0;
  std::stop_source follower;
  log->live().follow([&](const pb::DebugEvent&) { ++live; }, follower.get_token());
  // Each is about 700 KB, and the writer may take what is queued only once meanwhile.
  const std::string large(250 << 10, 'x');
  for (int i = 0; i < 200; ++i) {
    log->emit({.input_full = large, .output_full = large, .artifact_full = large});
  }
  EXPECT_EQ(live, 200);
  follower.request_stop();
  log->emit({.title = "the last"});
  EXPECT_EQ(live, 200);
  EXPECT_EQ(finish().size() + store->dropped_total(), 201);
}

TEST_F(DebugLogTest, TrimsToItsBounds) {
  log->configure(true, {.max_records = 100});
  for (int i = 0; i < 1000; ++i) log->emit({});
  const size_t left = finish().size();
  EXPECT_GE(left, 100);
  EXPECT_LT(left, 100 + 256);
}

TEST(DebugLogWithoutAStore, DropsEverything) {
  DebugLog log(kNode, nullptr);
  log.configure(true, {});
  EXPECT_FALSE(log.enabled());
  log.emit({.status = DebugStatus::kError});
}

TEST(MemoryOpLog, TellsTheHistoryOfAnOperation) {
  FaultFileSystem disk(1);
  const std::shared_ptr<storage::MemOpStore> store =
      must(storage::MemOpStore::open("log", {storage::test_store_options().budget, &disk}));
  const storage::Uuid16 op = storage::filled_uuid(1);
  {
    MemoryOpLog log(store);
    for (const int32_t state : {0, 1, 10}) {
      log.record({.op_id = op,
                  .kind = pb::MemoryOpKind::kEnrich,
                  .from_state = state,
                  .to_state = state + 1,
                  .at_us = Clock::system().now_us(),
                  .blocked_on = enrich::blocked_on_proposal(7)});
    }
    log.record({.op_id = storage::filled_uuid(2), .at_us = Clock::system().now_us()});
  }
  const auto trace = must(store->trace(op));
  ASSERT_THAT(trace, SizeIs(3));
  const auto last = must(wire::decode<pb::MemoryOpEvent>(trace.back().record));
  EXPECT_EQ(last.from_label, "ENRICH_STATE_ENRICHED");
  EXPECT_EQ(last.to_label, "ENRICH_STATE_FAILED");
  EXPECT_EQ(last.blocked_on, enrich::blocked_on_proposal(7));
}

TEST(EventFilter, EveryConditionHasToHold) {
  const pb::DebugEvent event{.node_id = 3,
                             .ts_us = 100,
                             .trace_id = "t",
                             .category = pb::DebugCategory::kLlm,
                             .group_id = "g",
                             .title = "Ähre · one",
                             .status = pb::DebugStatus::kOk,
                             .error = "200 \u212aelvin"};
  const struct {
    pb::LogFilter filter;
    bool matches;
  } cases[] = {
      {{}, true},
      {{.categories = {pb::DebugCategory::kApi, pb::DebugCategory::kLlm}}, true},
      {{.categories = {pb::DebugCategory::kApi}}, false},
      {{.stages = {pb::DebugStage::kSearch}}, false},
      {{.group_id = "g", .node_ids = {3}}, true},
      {{.group_id = "G"}, false},
      {{.group_id = "g", .node_ids = {4}}, false},
      {{.trace_id = "u"}, false},
      {{.since_us = 100, .until_us = 100}, true},
      {{.since_us = 101}, false},
      {{.until_us = 99}, false},
      {{.text = "ONE   "}, true},  // the empty summaries lie between two blanks
      {{.text = "ähre"}, true},
      {{.text = "KELVIN"}, true},
      {{.text = "two"}, false},
      {{.session_id = "s"}, false},
      {{.statuses = {pb::DebugStatus::kError}}, false},
  };
  for (const auto& [filter, matches] : cases) {
    EXPECT_EQ(EventFilter(filter).matches(event), matches) << filter;
  }
}

// Logs of several nodes, read as a client pages through them.
class Listing : public testing::Test {
 protected:
  void add(uint64_t node, uint64_t seq, int64_t ts_us) {
    nodes_[node].insert(nodes_[node].begin(), {.node_id = node, .ts_us = ts_us, .seq = seq});
  }

  // The next page; `away` does not answer.
  std::vector<EventOrder> next(size_t limit, std::optional<uint64_t> away = {}) {
    const LogCursor from = LogCursor::parse(cursor_);
    std::vector<NodePage> pages;
    for (const auto& [node, events] : nodes_) {
      const auto position = from.positions.find(node);
      if (node == away || (position != from.positions.end() && position->second == 0)) continue;
      NodePage page{.node_id = node};
      for (const pb::DebugEvent& event : events) {
        if (position != from.positions.end() && event.seq >= position->second) continue;
        page.events.push_back(event);
        if (page.events.size() < limit) continue;
        page.next = event.seq;
        break;
      }
      pages.push_back(std::move(page));
    }
    MergedPage merged = merge_pages(from, std::move(pages), limit);
    cursor_ = merged.next_cursor;
    std::vector<EventOrder> orders;
    for (const pb::DebugEvent& event : merged.events) orders.push_back(EventOrder::of(event));
    return orders;
  }

  std::map<uint64_t, std::vector<pb::DebugEvent>> nodes_;
  Bytes cursor_;
};

TEST_F(Listing, GivesEachEventOnceNewestFirst) {
  std::vector<EventOrder> all;
  for (const auto& [node, count] : {std::pair(1, 250), {2, 1000}, {3, 0}}) {
    nodes_[node];
    for (int i = 1; i <= count; ++i) {
      add(node, 3 * i, 10 * i);
      all.push_back({10 * i, static_cast<uint64_t>(node), 3ull * i});
    }
  }
  std::ranges::sort(all, std::greater());
  std::vector<EventOrder> listed;
  int pages = 0;
  do {
    const auto page = next(100);
    listed.insert(listed.end(), page.begin(), page.end());
    ASSERT_LT(++pages, 20);
  } while (!cursor_.empty());
  EXPECT_EQ(listed, all);
}

TEST_F(Listing, ANodeThatComesBackRepeatsNothing) {
  for (uint64_t seq = 1; seq <= 6; ++seq) {
    add(1, seq, static_cast<int64_t>(10 * seq));
    add(2, seq, static_cast<int64_t>(10 * seq + 5));
  }
  EXPECT_THAT(next(2, 2), ElementsAre(EventOrder{60, 1, 6}, EventOrder{50, 1, 5}));
  // The listing has passed the newest of node 2. The others are still to come.
  EXPECT_THAT(next(2), ElementsAre(EventOrder{40, 1, 4}, EventOrder{30, 1, 3}));
  EXPECT_THAT(next(2), ElementsAre(EventOrder{45, 2, 4}, EventOrder{35, 2, 3}));
  EXPECT_THAT(next(4), ElementsAre(EventOrder{25, 2, 2}, EventOrder{20, 1, 2}, EventOrder{15, 2, 1},
                                   EventOrder{10, 1, 1}));
}

TEST(LogCursor, TakesWhatItCan) {
  const LogCursor cursor{.last = EventOrder{-1, 2, 3}, .positions = {{4, 5}, {6, 0}}};
  EXPECT_THAT(cursor.encode(), SizeIs(24 + 32));
  const LogCursor parsed = LogCursor::parse(cursor.encode());
  EXPECT_EQ(parsed.last, cursor.last);
  EXPECT_EQ(parsed.positions, cursor.positions);
  EXPECT_THAT(LogCursor::parse("12345678").positions, IsEmpty());
  EXPECT_THAT(LogCursor::parse(Bytes(20, '\1')).positions, SizeIs(1));
  EXPECT_TRUE(LogCursor::parse(Bytes(24, '\1')).last);
}

}  // namespace
}  // namespace kelbrant::logs
