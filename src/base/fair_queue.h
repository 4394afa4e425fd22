// A queue in which groups take turns: however many items one has in it, each item of another waits
// for at most one of them. If what their items take is told (`charge`), whoever has taken least
// goes first, so that nobody waits for the long work of many others.

#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <map>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>

namespace kelbrant {

template <typename T>
class FairQueue {
 public:
  bool empty() const { return turns_.empty(); }

  void push(std::string_view group, T item) {
    std::string name(group);
    std::deque<T>& own = items_[name];
    if (own.empty()) turns_.emplace(std::max(now_, charged_until(name)), std::move(name));
    own.push_back(std::move(item));
  }

  // The oldest item of the group whose turn it is. The queue must not be empty.
  T pop() {
    auto next = turns_.extract(turns_.begin());
    while (next.key() < charged_until(next.mapped())) {  // it was charged since
      next.key() = charged_until(next.mapped());
      turns_.insert(std::move(next));
      next = turns_.extract(turns_.begin());
    }
    const auto own = items_.find(next.mapped());
    T item = std::move(own->second.front());
    own->second.pop_front();
    if (own->second.empty()) {
      items_.erase(own);
    } else {
      turns_.insert(std::move(next));  // behind the others of its moment
    }
    return item;
  }

  // As things are now, the item that is to go last. The queue must not be empty.
  const T& last() const { return items_.find(turns_.rbegin()->second)->second.back(); }

  // The group has taken so much. This counts while others wait.
  void charge(std::string_view group, uint64_t cost) {
    if (empty()) return charged_.clear();
    uint64_t& until = charged_[std::string(group)];
    until = std::max(until, now_) + cost;
    now_ += cost / turns_.size() + 1;
    if (charged_.size() > most_charged_) {
      std::erase_if(charged_, [this](const auto& charged) { return charged.second <= now_; });
      most_charged_ = 2 * charged_.size() + 100;
    }
  }

 private:
  uint64_t charged_until(const std::string& group) const {
    const auto charged = charged_.find(group);
    return charged == charged_.end() ? 0 : charged->second;
  }

  // Time is what each group would have taken if all had taken the same. Whoever comes begins at the
  // present time, so that newcomers go first, and yet keep nobody out for ever.
  uint64_t now_ = 0;
  std::multimap<uint64_t, std::string> turns_;         // of the groups that have items
  std::unordered_map<std::string, uint64_t> charged_;  // when these may go on
  size_t most_charged_ = 0;                            // before those are forgotten who may
  std::unordered_map<std::string, std::deque<T>> items_;
};

}  // namespace kelbrant
