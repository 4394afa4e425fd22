// The uuids of the records of those groups whose jobs wait. A shard has no index of a group's
// records, so a job has to scan those of all groups. On the way it notes the records of the other
// waiting groups here, which then need no scan of their own.

#pragma once

#include <map>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "graph/types.h"

namespace kelbrant::dream {

using graph::Uuid16;

// For one thread.
class GroupElements {
 public:
  using Lists = std::map<std::string, std::vector<Uuid16>, std::less<>>;

  explicit GroupElements(const std::set<std::string>& groups) {
    for (const std::string& group : groups) none_.try_emplace(group);
  }

  // The group's uuids in order. Null if the family was not scanned yet, or the group did not wait.
  const std::vector<Uuid16>* find(graph::Cf family, std::string_view group_id) const {
    const auto lists = families_.find(family);
    if (lists == families_.end()) return nullptr;
    const auto list = lists->second.find(group_id);
    return list == lists->second.end() ? nullptr : &list->second;
  }

  // Empty lists, which a scan fills and hands to `end_pass`.
  Lists begin_pass() const { return none_; }
  void end_pass(graph::Cf family, Lists lists) { families_[family] = std::move(lists); }

 private:
  Lists none_;
  std::map<graph::Cf, Lists> families_;
};

}  // namespace kelbrant::dream
