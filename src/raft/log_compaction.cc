#include "raft/log_compaction.h"

#include <algorithm>
#include <utility>

#include "base/log.h"

namespace kelbrant::raft {
namespace {

using namespace std::chrono_literals;
using std::chrono::steady_clock;

constexpr auto kInterval = 5s;
constexpr auto kMostPause = 1min;
constexpr uint64_t kSmallestLog = 128 << 20;

// So a large log takes about as much of the disk as its image.
bool has_outgrown_its_image(const Status& group) {
  return group.log_bytes > std::max(kSmallestLog, group.image_bytes);
}

}  // namespace

LogCompaction::LogCompaction(ListGroups groups)
    : groups_(std::move(groups)), thread_("raft-compaction", [this] {
        for (const auto& group : groups_()) look_at(*group);
        return kInterval;
      }) {}

void LogCompaction::look_at(const RaftNode& group) {
  Pause& pause = pauses_[group.group_id()];
  if (steady_clock::now() < pause.end) return;
  const Result<Status> status = group.status();
  if (!status || !has_outgrown_its_image(*status)) return;
  const Result<Index> compacted = group.compact();
  if (compacted) pause = {};
  if (compacted || compacted.error().kind() == Error::Kind::kStopped) return;
  log_line("raft group {} node {}: the log was not compacted: {}", group.group_id(),
           group.node_id(), compacted.error().message());
  // A merge may have taken the disk's room for a moment only, and a small disk can be full after a
  // minute. But each attempt may write most of an image.
  pause.length = std::clamp<steady_clock::duration>(2 * pause.length, kInterval, kMostPause);
  pause.end = steady_clock::now() + pause.length;
}

}  // namespace kelbrant::raft
