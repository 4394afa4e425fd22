#include "raft/driver/recovery.h"

#include <algorithm>
#include <string_view>
#include <utility>

#include <fmt/core.h>

#include "raft/driver/snapshot_image.h"

namespace kelbrant::raft {
namespace {

// A member that starts on an empty disk under its old number has forgotten its votes, and a lone
// node has the only copy: so nobody is told to clear the data directory.
constexpr std::string_view kWayOut =
    "Restore a backup of the whole cluster, or let this node leave it and join under a new number.";

ConfState first_conf_state(std::vector<NodeId> peers) {
  std::ranges::sort(peers);
  peers.erase(std::ranges::unique(peers).begin(), peers.end());
  return {.voters = std::move(peers)};
}

Outcome<> restore_stored(const GroupParts& parts, const core::Snapshot& snapshot) {
  const SnapshotDescriptor image =
      TRY(image_of(snapshot, parts.group, SnapshotOrigin::kStored)).image;
  const auto lease = parts.snapshots->begin_read(image.snapshot_id);
  const auto found = parts.snapshots->staged_digest(image.snapshot_id);
  if (!lease || !found) {
    return fail(Failure{fmt::format(
        "staged snapshot {} for group {} is unreadable ({}). The snapshot staging directory holds "
        "the only copy of the state this node needs to restart after log compaction. {}",
        image.snapshot_id, parts.group, (lease ? found.error() : lease.error()).message(),
        kWayOut)});
  }
  if (*found != image.content) {
    return fail(Failure{fmt::format(
        "staged snapshot {} for group {} does not match its descriptor ({} bytes, want "
        "{}). {}",
        image.snapshot_id, parts.group, found->byte_len, image.content.byte_len, kWayOut)});
  }
  return in_context("restore from staged snapshot",
                    parts.applier->restore_from_file(lease->path()));
}

// Restores the stored image if the log begins after the state machine's marker. Returns the marker.
Result<LogId> reach_the_log(const GroupParts& parts, DodStorage& storage) {
  const Index compacted = TRY(storage.first_index()) - 1;
  LogId marker = TRY(parts.applier->durable_marker());
  if (marker.index < compacted && storage.stored_snapshot()) {
    TRY(restore_stored(parts, *storage.stored_snapshot()));
    marker = TRY(parts.applier->durable_marker());
  }
  if (marker.index >= compacted) return marker;
  return fail(Error::raft(
      fmt::format("the state of group {} ends at entry {}, and its log begins behind entry {}. "
                  "{}",
                  parts.group, marker.index, compacted, kWayOut)));
}

bool is_only_voter(NodeId node, const ConfState& conf) {
  return conf.voters == std::vector{node} && !conf.joint();
}

}  // namespace

Result<Recovered> recover(const GroupParts& parts, DodStorage& storage) {
  if (storage.conf_state().voters.empty()) {
    TRY(storage.set_conf_state(first_conf_state(parts.peers)));
  }
  const LogId marker = TRY(reach_the_log(parts, storage));

  // The only voter cannot get lost entries from others, and new ones must not reuse their indexes.
  if (marker.index > TRY(storage.last_index()) && is_only_voter(parts.node, storage.conf_state())) {
    TRY(storage.start_anew(marker));
  }

  // A log that lost its end may also have lost a truncation, and hold uncommitted entries below the
  // marker. That is ruled out if the entry has the marker's term.
  Index applied = std::min(marker.index, TRY(storage.last_index()));
  if (TRY(storage.term(applied)) != marker.term) {
    applied = std::min(applied, storage.hard_state().commit);
  }
  // While such a log is refilled, the marker is also ahead of membership changes not yet applied.
  applied = std::min(applied, storage.first_open_change() - 1);

  // Without an image, the state machine would be the only copy of what lies before the log.
  if (TRY(storage.first_index()) > 1 && !storage.stored_snapshot()) storage.request_snapshot();
  if (marker.index > 0) TRY(parts.applier->on_applied_batch());
  return Recovered{applied, marker.index};
}

}  // namespace kelbrant::raft
