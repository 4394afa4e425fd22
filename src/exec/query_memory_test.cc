#include "exec/query_memory.h"

#include <memory>

#include <gtest/gtest.h>

namespace kelbrant::exec {
namespace {

// Others have most of it now. Whoever needs no more than half may have that later.
TEST(QueryMemory, SaysWhetherItIsWorthWaiting) {
  const auto ledger = std::make_shared<Ledger>(80 << 20);
  Holding others(ledger->account());
  ASSERT_TRUE(others.take(35 << 20));
  for (const auto& [mib, error] :
       {std::pair{30, Error::kCrowded}, {39, Error::kCrowded}, {41, Error::kResourceExhausted}}) {
    QueryMemory query(ledger->account());
    const auto taken = query.take(mib << 20);
    ASSERT_FALSE(taken) << mib;
    EXPECT_EQ(taken.error().code(), error) << mib;
  }
}

}  // namespace
}  // namespace kelbrant::exec
