#include "raft/log_cache.h"

#include <algorithm>

namespace kelbrant::raft {

Term LogCache::term(Index index) const {
  return std::prev(std::ranges::upper_bound(terms_, index, {}, &LogId::index))->term;
}

const Entry* LogCache::find(Index index) const {
  if (index > last_ || last_ - index >= tail_.size()) return nullptr;
  return &tail_[index - tail_.front().index];
}

void LogCache::extend_to(LogId last) {
  if (last.term != terms_.back().term) terms_.push_back({last_ + 1, last.term});
  last_ = last.index;
}

void LogCache::append(std::span<const Entry> entries) {
  const Index from = entries.front().index;
  while (terms_.back().index >= from) terms_.pop_back();
  for (; !tail_.empty() && tail_.back().index >= from; tail_.pop_back()) {
    tail_bytes_ -= tail_.back().size();
  }
  last_ = from - 1;

  for (const Entry& entry : entries) {
    extend_to({entry.index, entry.term});
    tail_.push_back(entry);
    tail_bytes_ += entry.size();
  }
  while (tail_bytes_ > kTailBytes && tail_.front().index < from) drop_oldest();
}

void LogCache::compact(Index index) {
  const LogId compacted{index, term(index)};
  std::erase_if(terms_, [&](LogId start) { return start.index <= index; });
  terms_.insert(terms_.begin(), compacted);
  while (!tail_.empty() && tail_.front().index <= index) drop_oldest();
}

void LogCache::drop_oldest() {
  tail_bytes_ -= tail_.front().size();
  tail_.pop_front();
}

}  // namespace kelbrant::raft
