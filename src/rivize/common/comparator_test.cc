#include "rivize/common/comparator.h"

#include "base/random.h"
#include "base/testing/test.h"

namespace kelbrant::rivize {
namespace {

TEST(Comparator, EachNameHasItsOrder) {
  const Bytes minus_one = hex_bytes("ffffffffffffffff");
  const Bytes one = hex_bytes("0000000000000001");
  const std::pair<std::string_view, std::vector<Bytes>> cases[] = {
      {"memcmp", {"", "a", "ab", "b", "\x80"}},
      {"", {"", "a", "ab", "b"}},
      {"lexicographic", {"", "a", "ab", "b"}},
      {"reverse", {"b", "ab", "a", ""}},
      {"uint64", {one, minus_one}},
      {"int64", {minus_one, one}},
      {"int64", {one, minus_one.substr(1)}},
      {"case_insensitive", {"_", "A", "ab", "B", "\xc0", "\xe0"}},
  };
  for (const auto& [name, keys] : cases) {
    const Comparator comparator = *Comparator::by_name(name);
    for (size_t i = 0; i < keys.size(); ++i) {
      for (size_t j = 0; j < keys.size(); ++j) {
        EXPECT_EQ(comparator.compare(keys[i], keys[j]) <=> 0, i <=> j) << name << i << j;
      }
    }
  }
  EXPECT_TRUE(Comparator::by_name("case_insensitive")->equal("ABC", "abc"));
  EXPECT_FALSE(Comparator::by_name("Memcmp"));
}

TEST(Comparator, WordWiseComparisonIsByteOrder) {
  Random random(test_seed());
  for (int i = 0; i < 20'000; ++i) {
    Bytes a(random.below(30), '\x80');
    Bytes b(random.below(30), '\x80');
    for (Bytes* key : {&a, &b}) {
      if (!key->empty())
        (*key)[random.below(key->size())] = static_cast<char>(0x7f + random.below(3));
    }
    ASSERT_EQ(compare_bytes(a, b) <=> 0, a <=> b);
  }
}

}  // namespace
}  // namespace kelbrant::rivize
