#include "rivize/table/cache.h"

#include <array>
#include <set>

#include "base/testing/test.h"

namespace kelbrant::rivize {
namespace {

using testing::ElementsAre;

// A cache of capacity 3, and slots whose items tell when they are freed.
class CacheTest : public testing::Test {
 protected:
  struct Item final : CacheItem {
    Item(std::multiset<int>& alive, int number, size_t charge)
        : CacheItem(charge), alive(alive), place(alive.insert(number)) {}
    ~Item() override { alive.erase(place); }

    std::multiset<int>& alive;
    std::multiset<int>::iterator place;
  };

  ~CacheTest() override {
    for (CacheSlot<Item>& slot : slots) cache.erase(slot);
  }

  const Item* put(int number, size_t charge = 1) {
    Pin pin;
    return cache.insert(slots[number], std::make_unique<Item>(alive, number, charge), pin);
  }

  const Item* find(int number) {
    Pin pin;
    return Cache::find(slots[number], pin);
  }

  std::multiset<int> alive;
  std::array<CacheSlot<Item>, 8> slots;
  Cache cache{3, 1};
};

TEST_F(CacheTest, EvictsTheOldestItemThatWasNotUsed) {
  for (const int number : {0, 1, 2}) put(number);
  find(0);
  put(3);
  EXPECT_THAT(alive, ElementsAre(0, 2, 3));
  EXPECT_EQ(find(1), nullptr);
  put(4);
  put(5);
  EXPECT_THAT(alive, ElementsAre(3, 4, 5));
}

TEST_F(CacheTest, KeepsItsNewestItemHoweverLarge) {
  put(0);
  put(1, 100);
  EXPECT_THAT(alive, ElementsAre(1));
  cache.erase(slots[1]);
  for (const int number : {2, 3, 4}) put(number);
  EXPECT_THAT(alive, ElementsAre(2, 3, 4));
}

TEST_F(CacheTest, TheFirstOfTwoInsertionsWins) {
  const Item* const first = put(0);
  EXPECT_EQ(put(0), first);
  EXPECT_THAT(alive, ElementsAre(0));
}

TEST_F(CacheTest, APinnedItemOutlivesItsEviction) {
  put(0);
  put(1);
  Pin pin;
  Cache::find(slots[0], pin);
  cache.clear();
  EXPECT_EQ(find(0), nullptr);
  EXPECT_THAT(alive, ElementsAre(0));
  pin.release();
  cache.collect();
  EXPECT_THAT(alive, ElementsAre());
}

}  // namespace
}  // namespace kelbrant::rivize
