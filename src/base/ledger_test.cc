#include "base/ledger.h"

#include <deque>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include <gtest/gtest.h>

namespace kelbrant {
namespace {

constexpr uint64_t kMiB = 1 << 20;

uint64_t take_all(Holding& holding) {
  while (holding.take(kMiB)) {
  }
  return holding.held() / kMiB;
}

TEST(Ledger, LeavesSomethingForTheNext) {
  const auto ledger = std::make_shared<Ledger>(120 * kMiB);
  std::optional<Holding> greedy(ledger->account("greedy"));
  EXPECT_NEAR(take_all(*greedy), 60, 1);
  EXPECT_FALSE(ledger->is_crowded());
  Holding same(ledger->account("greedy"));
  EXPECT_FALSE(same.take(kMiB));
  Holding next(ledger->account());
  EXPECT_NEAR(take_all(next), 30, 1);
  EXPECT_TRUE(ledger->is_crowded());
  greedy.reset();
  EXPECT_NEAR(take_all(next), 60, 1);
  next.give_back(50 * kMiB);
  EXPECT_TRUE(same.take(40 * kMiB));
}

TEST(Ledger, GrantsLoansInTurnAndOneThatIsLargerThanAllAlone) {
  const auto ledger = std::make_shared<Ledger>(100);
  std::vector<int> granted;
  const auto borrow = [&](std::optional<Loan>& loan, const std::string& name, uint64_t bytes,
                          int number) {
    loan.emplace(ledger->account(name), bytes, [&granted, number] { granted.push_back(number); });
    return loan->is_granted();
  };
  std::optional<Loan> loans[5];
  EXPECT_TRUE(borrow(loans[0], "a", 50, 0));
  EXPECT_FALSE(borrow(loans[1], "a", 10, 1));
  EXPECT_FALSE(borrow(loans[2], "a", 1, 2));  // behind its own
  EXPECT_TRUE(borrow(loans[3], "b", 20, 3));  // but in nobody else's way
  EXPECT_FALSE(borrow(loans[4], "c", 1000, 4));
  loans[0].reset();
  EXPECT_EQ(granted, (std::vector{1, 2}));
  for (const int number : {1, 2, 3}) loans[number].reset();
  EXPECT_EQ(granted, (std::vector{1, 2, 4}));
}

TEST(Ledger, WhoeverComesLateHasHisTurnThoughAllOthersWaitForMore) {
  const auto ledger = std::make_shared<Ledger>(10);
  struct Caller {
    std::shared_ptr<Account> account;
    std::deque<std::unique_ptr<Loan>> loans;
    int ended = 0;
  };
  std::vector<Caller> callers(15);
  const auto ask = [](Caller& caller) {
    caller.loans.push_back(std::make_unique<Loan>(caller.account, 1, [] {}));
  };
  for (Caller& caller : callers) {
    caller.account = ledger->account();
    for (int i = 0; i < 3; ++i) ask(caller);
  }
  for (int round = 0; round < 100; ++round) {
    for (Caller& caller : callers) {
      if (!caller.loans.front()->is_granted()) continue;
      caller.loans.pop_front();
      ++caller.ended;
      ask(caller);
    }
  }
  for (const Caller& caller : callers) EXPECT_GT(caller.ended, 30);
}

}  // namespace
}  // namespace kelbrant
