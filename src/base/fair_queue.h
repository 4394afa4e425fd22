// A queue in which groups take turns: however many items one has in it, each item of another waits
// for at most one of them. If what their items take is told (`charge`), whoever has taken least and
// takes little at a time goes first, so that nobody waits for the long work of many others.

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
    if (own.empty()) turns_.emplace(turn_of(name, now_), std::move(name));
    own.push_back(std::move(item));
  }

  // The oldest item of the group whose turn it is. The queue must not be empty.
  T pop() {
    auto next = turns_.extract(turns_.begin());
    while (next.key() < turn_of(next.mapped())) {  // it was charged since
      next.key() = turn_of(next.mapped());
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

  // The group has taken so much, and may take as much the next time.
  void charge(std::string_view group, uint64_t cost) {
    Charged& charged = charged_[std::string(group)];
    charged.until = std::max(charged.until, now_) + cost;
    charged.expected = std::max(cost, charged.expected / 2);
    now_ += cost / (turns_.size() + 1) + 1;
    if (charged_.size() > most_charged_) {
      std::erase_if(charged_, [this](const auto& each) { return each.second.turn(0) <= now_; });
      most_charged_ = 2 * charged_.size() + 100;
    }
  }

 private:
  struct Charged {
    uint64_t until = 0;     // what it has taken is then made up for
    uint64_t expected = 0;  // of its next item: as much as lately
    uint64_t turn(uint64_t now) const { return std::max(now, until) + expected; }
  };

  uint64_t turn_of(const std::string& group, uint64_t now = 0) const {
    const auto charged = charged_.find(group);
    return charged == charged_.end() ? now : charged->second.turn(now);
  }

  // Time is what each group would have taken if all had taken the same. Whoever comes begins at the
  // present time, so that newcomers go first, and yet keep nobody out for ever. And whoever will
  // take much comes as much later, as that is when he would be done.
  uint64_t now_ = 0;
  std::multimap<uint64_t, std::string> turns_;  // of the groups that have items
  std::unordered_map<std::string, Charged> charged_;
  size_t most_charged_ = 0;  // before those are forgotten who may go on
  std::unordered_map<std::string, std::deque<T>> items_;
};

}  // namespace kelbrant
