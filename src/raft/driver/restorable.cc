#include "raft/driver/restorable.h"

#include <vector>

#include <fmt/core.h>

#include "raft/driver/snapshot_image.h"

namespace kelbrant::raft {
namespace {

constexpr uint64_t kReadBytes = 8 << 20;

}  // namespace

Result<> check_restores(DodStorage& log, SnapshotStore& images, GroupId group, NodeId node,
                        Index marker) {
  const ConfState& conf = log.conf_state();
  if (conf.joint() || (!conf.voters.empty() && conf.voters != std::vector{node})) return {};

  const Index first = TRY(log.first_index());
  const Index last = TRY(log.last_index());
  if (last == 0 || last < marker) {
    return fail(Error::raft(fmt::format("its log ends at entry {}", last)));
  }
  if (first > 1) {
    if (!log.stored_snapshot()) return fail(Error::raft("its log has no image"));
    const auto image = TRY(image_of(*log.stored_snapshot(), group, SnapshotOrigin::kStored)).image;
    const auto found = images.staged_digest(image.snapshot_id);
    if (!found || *found != image.content) {
      return fail(Error::raft(fmt::format("its image {} is lost or damaged", image.snapshot_id)));
    }
  }
  for (Index next = first; next <= last;) {
    next += TRY(log.entries(next, last + 1, kReadBytes)).size();
  }
  return {};
}

}  // namespace kelbrant::raft
