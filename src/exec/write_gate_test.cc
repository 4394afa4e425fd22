#include "exec/write_gate.h"

#include <algorithm>
#include <atomic>
#include <list>
#include <optional>
#include <thread>
#include <utility>
#include <vector>

#include <sys/resource.h>

#include "base/random.h"
#include "base/testing/test.h"
#include "base/threads/computing_turn.h"

namespace kelbrant::exec {
namespace {

using Mode = WriteGate::Mode;

// A thread that enters the gate. If it has not entered after 30 ms, it counts as waiting.
class Writer {
 public:
  Writer(WriteGate& gate, Mode mode, std::string_view group = {})
      : thread_([this, &gate, mode, group] {
          begins_ = true;
          const WriteGate::Hold hold(gate, mode, group);
          entered_ = true;
          while (!leaves_) std::this_thread::yield();
        }) {}

  bool enters() const {
    return eventually([&] { return entered_.load(); });
  }
  bool waits() const {
    EXPECT_TRUE(eventually([&] { return begins_.load(); }));
    return !eventually([&] { return entered_.load(); }, std::chrono::milliseconds(30));
  }
  bool is_inside() const { return entered_ && !leaves_; }
  // As soon as it has entered.
  void let_leave() { leaves_ = true; }
  void leave() {
    leaves_ = true;
    thread_.join();
  }

 private:
  std::atomic<bool> begins_ = false;
  std::atomic<bool> entered_ = false;
  std::atomic<bool> leaves_ = false;
  std::jthread thread_;
};

TEST(WriteGate, ClientsGoBeforeBackgroundWork) {
  WriteGate gate;
  Writer first(gate, Mode::kBackground);
  ASSERT_TRUE(first.enters());
  Writer background(gate, Mode::kBackground);
  ASSERT_TRUE(background.waits());
  Writer client(gate, Mode::kForeground);
  ASSERT_TRUE(client.waits());
  first.leave();
  EXPECT_TRUE(client.enters());
  EXPECT_TRUE(background.waits());
  client.leave();
  EXPECT_TRUE(background.enters());
  background.leave();
}

TEST(WriteGate, TheGroupThatHasHeldItLeastGoesFirst) {
  WriteGate gate;
  std::list<Writer> greedy;
  for (int i = 0; i < 3; ++i) {
    for (const char* group : {"a", "b"}) greedy.emplace_back(gate, Mode::kForeground, group);
  }
  const auto inside = [&] {
    return std::ranges::find_if(greedy, [](const Writer& writer) { return writer.is_inside(); });
  };
  const auto is_taken = [&] { return inside() != greedy.end(); };
  for (const Writer& writer : greedy) ASSERT_TRUE(writer.waits() || writer.is_inside());
  for (int i = 0; i < 2; ++i) {
    inside()->let_leave();
    ASSERT_TRUE(eventually(is_taken));
  }
  Writer other(gate, Mode::kForeground, "other");
  ASSERT_TRUE(other.waits());
  inside()->let_leave();
  EXPECT_TRUE(other.enters());
  other.leave();
  for (Writer& writer : greedy) writer.let_leave();
}

// Turns and most background work have no group.
TEST(WriteGate, BackgroundWorkDoesNotCountAsThatOfClients) {
  WriteGate gate;
  Writer background(gate, Mode::kBackground);
  ASSERT_TRUE(background.enters());
  Writer first(gate, Mode::kForeground);
  ASSERT_TRUE(first.waits());
  Writer second(gate, Mode::kForeground, "other");
  ASSERT_TRUE(second.waits());
  background.leave();
  EXPECT_TRUE(first.enters());
  first.let_leave();
  second.let_leave();
}

TEST(WriteGate, NoStreamOfClientsKeepsOthersOut) {
  WriteGate gate;
  Writer first(gate, Mode::kForeground);
  ASSERT_TRUE(first.enters());
  Writer other(gate, Mode::kBackground);
  ASSERT_TRUE(other.waits());
  std::atomic<uint32_t> entries = 0;
  std::atomic<bool> is_done = false;
  std::vector<std::jthread> clients;
  for (int i = 0; i < 12; ++i) {
    clients.emplace_back([&] {
      while (!is_done) {
        const WriteGate::Hold hold(gate, Mode::kForeground);
        ++entries;
        std::this_thread::sleep_for(std::chrono::microseconds(100));
      }
    });
  }
  first.leave();
  EXPECT_TRUE(other.enters());
  EXPECT_LE(entries, WriteGate::kMostOvertaking);
  is_done = true;
  other.leave();
}

TEST(WriteGate, NobodyWaitsForLongForAScriptThatComputes) {
  WriteGate gate;
  WriteGate::LooseHold script(gate, Mode::kForeground, "");
  Writer client(gate, Mode::kForeground);
  ASSERT_TRUE(client.enters());
  std::jthread commit([&] { EXPECT_FALSE(script.secure()); });
  client.leave();
  commit.join();

  Writer late(gate, Mode::kBackground);
  EXPECT_TRUE(late.waits());
  std::jthread next([&] {
    script.renew();
    EXPECT_TRUE(script.secure());
  });
  EXPECT_TRUE(late.enters());
  late.leave();
}

TEST(WriteGate, OthersWaitForAScriptThatWouldHaveToGiveUp) {
  WriteGate gate;
  std::optional<WriteGate::LooseHold> script(std::in_place, gate, Mode::kForeground, "");
  script->renew(WriteGate::kRounds);
  Writer client(gate, Mode::kForeground);
  EXPECT_TRUE(client.waits());
  EXPECT_TRUE(script->secure());
  script.reset();
  EXPECT_TRUE(client.enters());
  client.leave();
}

TEST(WriteGate, WhoeverHasLetAScriptGoFirstOvertakesItToo) {
  // Repeated, since either writer may be the first to learn that the gate is free.
  for (int i = 0; i < 10; ++i) {
    WriteGate gate;
    Writer client(gate, Mode::kForeground);
    ASSERT_TRUE(client.enters());
    Writer background(gate, Mode::kBackground);
    const std::jthread script([&] {
      const WriteGate::LooseHold hold(gate, Mode::kForeground, "");
      EXPECT_TRUE(background.enters());
    });
    EXPECT_TRUE(background.waits());
    client.leave();
    EXPECT_TRUE(background.enters());
    background.leave();
  }
}

TEST(WriteGate, OnlyOneOfThoseWhoWaitWatchesTheClock) {
  WriteGate gate;
  std::atomic<long> naps = 0;
  std::vector<std::jthread> waiting;
  {
    const WriteGate::Hold hold(gate, Mode::kForeground);
    for (int i = 0; i < 50; ++i) {
      waiting.emplace_back([&] {
        {
          const WriteGate::Hold next(gate, Mode::kForeground);
        }
        rusage used{};
        ::getrusage(RUSAGE_THREAD, &used);
        naps += used.ru_nvcsw;
      });
    }
    std::this_thread::sleep_for(20 * WriteGate::kPatience);
  }
  waiting.clear();
  EXPECT_LT(naps, 50 * 10);
}

TEST(WriteGate, WhoeverIsInsideNeedsNoTurnToCompute) {
  Slots caller(1);
  const ComputingTurn own(caller.wait());
  ComputingTurn::pass_on();
  const Slots::Slot other = caller.wait();  // for longer than this test
  WriteGate gate;
  {
    const WriteGate::Hold hold(gate, Mode::kForeground);
    ComputingTurn::renew();
  }
  WriteGate::LooseHold script(gate, Mode::kForeground, "");
  script.renew(WriteGate::kRounds);
  ComputingTurn::renew();
  EXPECT_TRUE(script.secure());
  ComputingTurn::renew();
}

TEST(WriteGate, LetsInOneAtATime) {
  WriteGate gate;
  std::atomic<int> inside = 0;
  std::vector<std::jthread> threads;
  const uint64_t seed = test_seed();
  for (uint64_t thread = 0; thread < 6; ++thread) {
    threads.emplace_back([&, thread] {
      Random random(seed + thread);
      for (int i = 0; i < 3000; ++i) {
        const WriteGate::Hold hold(gate, static_cast<Mode>(random.below(2)),
                                   random.one_in(2) ? "a" : "b");
        EXPECT_EQ(++inside, 1);
        --inside;
      }
    });
  }
}

}  // namespace
}  // namespace kelbrant::exec
