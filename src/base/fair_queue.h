// A queue in which groups take turns: however many items one has in it, each item of another waits
// for at most one of them.

#pragma once

#include <deque>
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
    std::deque<T>& own = items_[std::string(group)];
    if (own.empty()) turns_.emplace_back(group);
    own.push_back(std::move(item));
  }

  // The oldest item of the group whose turn it is. The queue must not be empty.
  T pop() {
    std::string group = std::move(turns_.front());
    turns_.pop_front();
    const auto own = items_.find(group);
    T item = std::move(own->second.front());
    own->second.pop_front();
    if (own->second.empty()) {
      items_.erase(own);
    } else {
      turns_.push_back(std::move(group));
    }
    return item;
  }

 private:
  std::deque<std::string> turns_;  // the groups that have items, the next one first
  std::unordered_map<std::string, std::deque<T>> items_;
};

}  // namespace kelbrant
