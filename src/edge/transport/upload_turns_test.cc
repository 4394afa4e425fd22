#include "edge/transport/upload_turns.h"

#include <atomic>
#include <optional>

#include "base/testing/test.h"

namespace kelbrant::edge {
namespace {

using namespace std::chrono_literals;

struct Counted final : UploadTurns::Upload {
  void on_turn() override { ++turns; }
  std::atomic<int> turns = 0;
};

TEST(UploadTurns, GoInOrderAndPassOverThoseThatLeft) {
  EventLoop loop("test");
  loop.run_and_wait([&] {
    UploadTurns turns(loop, 1h);
    Counted first, gone, second, third;
    EXPECT_TRUE(turns.ask(first));
    for (Counted* upload : {&gone, &second, &third, &second}) EXPECT_FALSE(turns.ask(*upload));
    turns.forget(gone);
    turns.finish(third);
    EXPECT_EQ(second.turns, 0);
    turns.finish(first);
    EXPECT_EQ(second.turns, 1);
    EXPECT_EQ(gone.turns + third.turns, 0);
    turns.finish(second);
    turns.finish(third);
    EXPECT_EQ(third.turns, 1);
    EXPECT_TRUE(turns.ask(first));
  });
}

TEST(UploadTurns, AllGoWhenTheFirstStalls) {
  EventLoop loop("test");
  std::optional<UploadTurns> turns;
  Counted stalled, second, third;
  loop.run_and_wait([&] {
    turns.emplace(loop, 1ms);
    for (Counted* upload : {&stalled, &second, &third}) turns->ask(*upload);
  });
  EXPECT_TRUE(eventually([&] { return second.turns == 1 && third.turns == 1; }));
  loop.run_and_wait([&] { turns.reset(); });
}

}  // namespace
}  // namespace kelbrant::edge
