// compare_replicas SHARD STORE...: fails if the stores of stopped nodes do not hold the same rows
// of a shard, apart from those that belong to a node, and prints some that only one of them has.
// Status 2 says that they cannot be compared, as not all have applied the same entries.

#include <algorithm>
#include <cstdlib>
#include <iterator>
#include <string>
#include <vector>

#include <fmt/core.h>

#include "base/text/hex.h"
#include "storage/keys.h"
#include "storage/testing/test_store.h"

namespace kelbrant::storage {
namespace {

constexpr size_t kShown = 10;
constexpr size_t kShownBytes = 200;

struct Replica {
  std::string dir;
  ShardRows rows;
};

// Whether the first has rows that the second lacks.
bool print_difference(const Replica& replica, const Replica& other) {
  std::vector<ShardRows::value_type> rows;
  std::ranges::set_difference(replica.rows, other.rows, std::back_inserter(rows));
  for (size_t i = 0; i < std::min(rows.size(), kShown); ++i) {
    const auto& [family, key] = rows[i].first;
    fmt::print("only in {}: {} {} = {}\n", replica.dir, family_name(family), to_hex(key),
               to_hex(rows[i].second.substr(0, kShownBytes)));
  }
  return !rows.empty();
}

int compare(uint32_t shard, const std::vector<std::string>& dirs) {
  const auto meta_row = [&](MetaTag tag) {
    return std::pair(Cf::kSMeta, Bytes(keys::meta_key(shard, tag)));
  };
  const auto marker = meta_row(MetaTag::kAppliedIndex);
  Replica first;
  for (const std::string& dir : dirs) {
    Replica next{dir, replicated_rows(*must(Store::open(dir, test_store_options())), shard)};
    // Each leader counts for itself what it has delivered.
    next.rows.erase(meta_row(MetaTag::kDrainWatermark));
    if (first.dir.empty()) {
      fmt::print("shard {}: {} rows\n", shard, next.rows.size());
      first = std::move(next);
      continue;
    }
    if (first.rows[marker] != next.rows[marker]) return 2;
    const bool lacks_rows = print_difference(first, next);
    if (print_difference(next, first) || lacks_rows) return 1;
  }
  return 0;
}

}  // namespace
}  // namespace kelbrant::storage

int main(int argc, char** argv) {
  if (argc < 3) {
    fmt::print(stderr, "usage: compare_replicas SHARD STORE...\n");
    return 1;
  }
  const auto shard = static_cast<uint32_t>(std::strtoul(argv[1], nullptr, 10));
  return kelbrant::storage::compare(shard, {argv + 2, argv + argc});
}
