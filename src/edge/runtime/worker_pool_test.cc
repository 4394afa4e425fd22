#include "edge/runtime/worker_pool.h"

#include <functional>
#include <latch>

#include "base/testing/test.h"

namespace kelbrant::edge {
namespace {

struct Work final : Job {
  explicit Work(std::function<void()> body) : body(std::move(body)) {}
  void run() override { body(); }
  std::function<void()> body;
};

TEST(WorkerPool, BatchesTakeTurns) {
  std::latch submitted(1), done(5);
  std::string order;
  const auto note = [&](char name) {
    return std::make_shared<Work>([&, name] {
      order += name;
      done.count_down();
    });
  };
  WorkerPool pool("test", 1);
  pool.submit({std::make_shared<Work>([&] { submitted.wait(); })});
  pool.submit({note('a'), note('b'), note('c')});
  pool.submit({note('X'), note('Y')});
  submitted.count_down();
  done.wait();
  EXPECT_EQ(order, "aXbYc");
}

}  // namespace
}  // namespace kelbrant::edge
