// Which member of which group a part of the driver works for.

#pragma once

#include <utility>

#include <fmt/core.h>

#include "base/log.h"
#include "raft/status.h"
#include "raft/types.h"

namespace kelbrant::raft {

// On a driver or an apply thread, the status that it shares with its group's handle.
inline thread_local const SharedStatus* group_of_this_thread = nullptr;

struct MemberName {
  GroupId group = 0;
  NodeId node = 0;

  // Prints "raft group 3 node 1" and, right behind it, the rest of the line.
  template <typename... Args>
  void log(fmt::format_string<Args...> rest, Args&&... args) const {
    log_line("raft group {} node {}{}", group, node,
             fmt::format(rest, std::forward<Args>(args)...));
  }
};

}  // namespace kelbrant::raft
