#include "graph/apply/feed.h"

#include <algorithm>
#include <utility>

namespace kelbrant::graph {
namespace {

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

  const bool collected = collect(txn, store);
  TRY(txn.commit());
  for (const auto& follower : followers_) {
    if (!collected) {
      follower->on_replaced();
    } else if (!changes_.empty()) {
      follower->on_commit(applied_index, changes_);
    }
  }
  if (bytes_.size() > kKeptBytes) {
    changes_ = {};
    bytes_ = {};
  }
  return {};
}

void Feed::tell_replaced() {
  const MutexLock lock(mutex_);
  for (const auto& follower : followers_) follower->on_replaced();
}

bool Feed::collect(const rivize::Txn& txn, const Store& store) {
  changes_.clear();
  size_t size = 0;
  for (const Cf family : families_) {
    txn.for_each_write(store[family], [&](ByteView key, std::optional<ByteView> value) {
      size += sizeof(RowChange) + key.size() + value.value_or("").size();
      if (size <= kMaxBytes) changes_.push_back({family, key, value});
    });
  }
  if (size > kMaxBytes) return false;

  // The transaction lets go of its own copies when it commits.
  bytes_.clear();
  bytes_.reserve(size);
  const auto copy = [&](ByteView view) {
    const size_t at = bytes_.size();
    bytes_ += view;
    return ByteView(bytes_.data() + at, view.size());
  };
  for (RowChange& change : changes_) {
    change.key = copy(change.key);
    if (change.value) change.value = copy(*change.value);
  }
  return true;
}

}  // namespace kelbrant::graph
