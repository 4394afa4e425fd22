#include "exec/search/elements.h"

#include "base/testing/test.h"
#include "storage/testing/samples.h"

namespace kelbrant::exec::search {
namespace {

using storage::numbered_uuid;

TEST(ElementCache, KeepsToItsMemoryHoweverOftenAllOfItIsUsed) {
  constexpr uint64_t kBytes = 1 << 20;
  graph::Feed feed;
  const auto cache = ElementCache::follow(feed, kBytes);
  uint64_t found = 0;
  for (uint64_t number = 0; number < 4000; ++number) {
    cache->put(numbered_uuid(number), NodeFields(pb::NodeRecord()), cache->moment());
    if (number % 100 != 99) continue;
    found = 0;
    for (uint64_t one = 0; one <= number; ++one) found += cache->node(numbered_uuid(one)) ? 1 : 0;
  }
  EXPECT_GT(found, 100);
  EXPECT_LT(found, kBytes / 4 / (sizeof(NodeFields) + 64));
}

}  // namespace
}  // namespace kelbrant::exec::search
