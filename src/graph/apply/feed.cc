#include "graph/apply/feed.h"

#include <algorithm>
#include <utility>

namespace kelbrant::graph {
namespace {

// The most memory that `changes_` keeps from one commit to the next.
constexpr size_t kKeptBytes = 1 << 20;

}  // namespace

void Feed::follow(std::span<const Cf> families, std::shared_ptr<FeedFollower> follower) {
  const MutexLock lock(mutex_);
  for (const Cf family : families) {
    if (std::ranges::count(families_, family) == 0) families_.push_back(family);
  }
  followers_.push_back(std::move(follower));
}

Result<> Feed::commit(rivize::Txn& txn, const Store& store, uint64_t applied_index) {
  const MutexLock lock(mutex_);
  if (followers_.empty()) return txn.commit();

  const bool collected = changes_.collect(txn, store, families_);
  TRY(txn.commit());
  for (const auto& follower : followers_) {
    if (!collected) {
      follower->on_replaced();
    } else if (!changes_.rows.empty()) {
      follower->on_commit(applied_index, changes_.rows);
    }
  }
  if (changes_.bytes.capacity() > kKeptBytes) changes_ = {};
  return {};
}

void Feed::tell_replaced() {
  const MutexLock lock(mutex_);
  for (const auto& follower : followers_) follower->on_replaced();
}

bool Feed::Changes::collect(const rivize::Txn& txn, const Store& store,
                            std::span<const Cf> families) {
  rows.clear();
  size_t size = 0;
  for (const Cf family : families) {
    txn.for_each_write(store[family], [&](ByteView key, std::optional<ByteView> value) {
      size += sizeof(RowChange) + key.size() + value.value_or("").size();
      if (size <= kMaxBytes) rows.push_back({family, key, value});
    });
  }
  if (size > kMaxBytes) return false;

  bytes.clear();
  bytes.reserve(size);
  const auto copy = [&](ByteView view) {
    const size_t at = bytes.size();
    bytes += view;
    return ByteView(bytes.data() + at, view.size());
  };
  for (RowChange& row : rows) {
    row.key = copy(row.key);
    if (row.value) row.value = copy(*row.value);
  }
  return true;
}

}  // namespace kelbrant::graph
