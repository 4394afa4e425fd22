// A replica that could not write has stopped, and only a start may open its stores again: what it
// has in memory might forget a vote. The engines on them do not let go, so the whole process ends
// once the disk has room, and whoever runs it starts it again. After any other failure that would
// not help, and the node goes on with its other shards.

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <cstdlib>
#include <filesystem>
#include <string>
#include <system_error>
#include <utility>

#include "base/files/room.h"
#include "base/log.h"
#include "base/threads/periodic_thread.h"
#include "node/bring_up.h"
#include "raft/net/shard_host.h"

namespace kelbrant::node {
namespace {

using namespace std::chrono_literals;

constexpr uintmax_t kEnoughRoom = 64 << 20;

bool has_room(const std::string& dir) {
  std::error_code failure;
  const std::filesystem::space_info space = std::filesystem::space(dir, failure);
  return !failure && space.available >= kEnoughRoom;
}

StartResult<> watch_stopped_replicas(Node& node) {
  const auto host = node.handles.require<raft::ShardHost>();
  const auto has_stopped = [host](raft::GroupId group) {
    return host->get(group)->shared_status().has_stopped();
  };
  node.keep<PeriodicThread>(
      "kelbrant-replicas",
      [host, has_stopped, dir = node.config.data_dir,
       waits = false]() mutable -> std::optional<std::chrono::nanoseconds> {
        constexpr auto kInterval = 2s;
        if (!std::ranges::any_of(host->hosted_groups(), has_stopped)) return kInterval;
        if (!has_lacked_room()) return kInterval;
        if (!std::exchange(waits, true)) {
          log_line("kelbrant: the disk is full; this process ends when {} has {} MiB of room", dir,
                   kEnoughRoom >> 20);
        } else if (has_room(dir)) {
          log_line("kelbrant: the disk has room again; start this node again");
          std::_Exit(EXIT_FAILURE);
        }
        return kInterval;
      });
  return {};
}

}  // namespace

StepFile stopped_replicas_step() {
  return {Step::kLeadership, Runs::kInClusters, watch_stopped_replicas};
}

}  // namespace kelbrant::node
