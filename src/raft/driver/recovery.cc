#include "raft/driver/recovery.h"

#include <algorithm>
#include <string_view>
#include <utility>

#include <fmt/core.h>

#include "base/log.h"
#include "raft/driver/snapshot_image.h"

namespace kelbrant::raft {
namespace {

// A member that starts on an empty disk under its old number has forgotten its votes, and a lone
// node has the only copy: so nobody is told to clear the data directory.
constexpr std::string_view kWayOut =
    "Restore a backup of the whole cluster, or let this node leave it and join under a new number.";

constexpr uint64_t kReadBytes = 8 << 20;

ConfState first_conf_state(std::vector<NodeId> peers) {
  std::ranges::sort(peers);
  peers.erase(std::ranges::unique(peers).begin(), peers.end());
  return {.voters = std::move(peers)};
}

// The image that stands for all before the log, read to its end and found to be sound.
Outcome<Lease> sound_image(SnapshotStore& images, GroupId group, const core::Snapshot& snapshot) {
  const SnapshotDescriptor image = TRY(image_of(snapshot, group, SnapshotOrigin::kStored)).image;
  auto lease = images.begin_read(image.snapshot_id);
  const auto found = images.staged_digest(image.snapshot_id);
  if (!lease || !found) {
    return fail(Failure{fmt::format(
        "staged snapshot {} for group {} is unreadable ({}). The snapshot staging directory holds "
        "the only copy of the state this node needs to restart after log compaction. {}",
        image.snapshot_id, group, (lease ? found.error() : lease.error()).message(), kWayOut)});
  }
  if (*found != image.content) {
    return fail(Failure{
        fmt::format("staged snapshot {} for group {} does not match its descriptor ({} bytes, want "
                    "{}). {}",
                    image.snapshot_id, group, found->byte_len, image.content.byte_len, kWayOut)});
  }
  return std::move(*lease);
}

Outcome<> restore_stored(const GroupParts& parts, const core::Snapshot& snapshot) {
  const Lease image = TRY(sound_image(*parts.snapshots, parts.group, snapshot));
  return in_context("restore from staged snapshot", parts.applier->restore_from_file(image.path()));
}

// The newest configuration that the log or the state knows; that of a new group if neither does.
Result<ConfState> newest_conf(const GroupParts& parts, const DodStorage& storage) {
  ConfState conf = TRY(parts.applier->durable_marker()).conf;
  if (conf.voters.empty() || conf.index < storage.conf_state().index) conf = storage.conf_state();
  if (!conf.voters.empty()) return conf;
  // This node may never have had the group. If it did, its vote counts only if all vote, so the
  // peers cannot found a second one.
  if (storage.hard_state().doubt == 0 || parts.peers.size() > 1) {
    return first_conf_state(parts.peers);
  }
  return fail(Error::raft(
      fmt::format("both the log and the state of group {} are lost. {}", parts.group, kWayOut)));
}

// Restores the stored image if the log begins behind the state. Returns the marker.
Result<LogId> reach_the_log(const GroupParts& parts, DodStorage& storage) {
  const Index compacted = TRY(storage.first_index()) - 1;
  const auto marker = [&]() -> Result<LogId> {
    const SnapshotMeta stored = TRY(parts.applier->durable_marker());
    return LogId{stored.index, stored.term};
  };
  const LogId found = TRY(marker());
  if (found.index >= compacted) return found;

  const bool is_alone = storage.conf_state().is_only_voter(parts.node);
  if (storage.stored_snapshot()) {
    const auto restored = restore_stored(parts, *storage.stored_snapshot());
    if (restored) return marker();
    if (is_alone) return fail(restored.error());
    log_line("raft group {} node {}: {}", parts.group, parts.node, restored.error().message());
  }
  // Others can send an image of theirs.
  if (!is_alone) return marker();
  return fail(Error::raft(
      fmt::format("the state of group {} ends at entry {}, and its log begins behind entry {}. "
                  "{}",
                  parts.group, found.index, compacted, kWayOut)));
}

}  // namespace

Result<Index> recover(const GroupParts& parts, DodStorage& storage) {
  const ConfState conf = TRY(newest_conf(parts, storage));
  if (conf != storage.conf_state()) TRY(storage.set_conf_state(conf));
  const LogId marker = TRY(reach_the_log(parts, storage));
  if (!TRY(storage.continues(marker))) {
    TRY(storage.start_anew(marker));
    log_line("raft group {} node {}: the log lacks entries, and starts anew behind entry {}",
             parts.group, parts.node, marker.index);
  }
  // Without an image, the state machine would be the only copy of what lies before the log.
  if (TRY(storage.first_index()) > 1 && !storage.stored_snapshot()) storage.request_snapshot();
  if (marker.index > 0) {
    TRY(parts.applier->advance_marker({conf, marker.index, marker.term}));
    TRY(parts.applier->on_applied_batch());
  }
  return marker.index;
}

Result<std::optional<LogId>> check_restores(DodStorage& log, SnapshotStore& images,
                                            const KnownGroup& known, std::optional<LogId> marker) {
  const ConfState& conf = log.conf_state();
  const bool has_others =
      conf.voters.empty() ? known.voters.size() > 1 : !conf.is_only_voter(known.node);
  if (has_others) return LogId{};

  const Index first = TRY(log.first_index());
  const Index last = TRY(log.last_index());
  if (last == 0 || (marker && last < marker->index)) {
    return fail(Error::raft(fmt::format("its log ends at entry {}", last)));
  }
  if (marker && marker->index >= first && TRY(log.term(marker->index)) != marker->term) {
    return fail(Error::raft(fmt::format("its log has another entry {}", marker->index)));
  }
  if (first > 1) {
    if (!log.stored_snapshot()) return fail(Error::raft("its log has no image"));
    TRY(sound_image(images, known.group, *log.stored_snapshot()));
  }
  for (Index next = first; next <= last;) {
    next += TRY(log.entries(next, last + 1, kReadBytes)).size();
  }
  const Term last_term = TRY(log.term(last));
  const bool is_in_doubt = last_term <= log.hard_state().doubt;
  if (!marker || is_in_doubt) return std::nullopt;
  return LogId{last, last_term};
}

}  // namespace kelbrant::raft
