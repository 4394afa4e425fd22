#include "raft/driver/compactor.h"

#include <algorithm>
#include <string>
#include <utility>

#include "raft/driver/snapshot_image.h"

namespace kelbrant::raft {

void Compactor::request(Index at_least, Reply<Index> reply) {
  at_least_ = std::max(at_least_, at_least);
  waiting_.push_back(std::move(reply));
}

void Compactor::begin(Index index, const ConfState& conf) {
  const auto term = storage_.term(index);
  running_ = {{index, term.value_or(0)}, conf, std::exchange(waiting_, {})};
  if (!term) return answer(fail(term.error()));
  if (index == 0 || is_recorded(running_->last)) return answer(index);
  thread_.send(cmd::Snapshot{{conf, index, *term}});
}

// Whether there already is an image at this entry. A second one might differ in its bytes, and
// would replace the first before its descriptor is stored: a crash in between would leave neither
// usable.
bool Compactor::is_recorded(LogId last) {
  const std::optional<core::Snapshot>& stored = storage_.stored_snapshot();
  if (!stored || stored->meta.index != last.index || image_is_bad_) return false;
  const auto image = snapshots_.begin_read(SnapshotStore::id_for(member_.group, last));
  return image || image.error().kind() != SnapshotStoreError::Kind::kNotStaged;
}

void Compactor::finish(msg::ImageWritten written) {
  if (running_) answer(record(std::move(written.image)));
}

Result<Index> Compactor::record(Outcome<SnapshotDescriptor> image) {
  const core::Snapshot snapshot =
      snapshot_of({TRY(std::move(image)), member_.node}, running_->conf);
  // A snapshot from the leader may have dropped more of the log meanwhile.
  const Index compacted = TRY(storage_.first_index()) - 1;
  if (snapshot.meta.index >= compacted) TRY(storage_.take_snapshot(snapshot));
  image_is_bad_ = false;
  collect_images();
  return std::max(snapshot.meta.index, compacted);
}

void Compactor::abandon() {
  const auto gone = fail(Error::raft("apply thread gone (snapshot flush)"));
  for (Reply<Index>& reply : std::exchange(waiting_, {})) reply.send(gone);
  if (running_) answer(gone);
}

void Compactor::answer(const Result<Index>& result) {
  for (Reply<Index>& reply : running_->replies) reply.send(result);
  running_.reset();
}

void Compactor::check(const msg::ImageServed& served) {
  const std::optional<core::Snapshot>& stored = storage_.stored_snapshot();
  if (!stored || !is_idle()) return;
  const auto image = image_of(*stored, member_.group, SnapshotOrigin::kStored);
  if (!image || image->image.snapshot_id != served.id || image->image.content == served.content) {
    return;
  }
  member_.log(": snapshot {} is lost or damaged ({} bytes, want {}); a new one is being made",
              served.id, served.content.byte_len, image->image.content.byte_len);
  image_is_bad_ = true;
  request(stored->meta.index, [member = member_](const Result<Index>& taken) {
    if (!taken) member.log(": no new snapshot: {}", taken.error().message());
  });
}

void Compactor::collect_images() {
  const core::SnapshotMeta& stored = storage_.stored_snapshot()->meta;
  std::vector keep = {SnapshotStore::id_for(member_.group, {stored.index, stored.term})};
  // The running image may be staged already, with its confirmation still in the mailbox.
  if (running_) keep.push_back(SnapshotStore::id_for(member_.group, running_->last));
  if (const auto collected = snapshots_.gc(member_.group, keep); !collected) {
    member_.log(": snapshot staging gc failed ({}); stale images retained, not fatal",
                collected.error().message());
  }
}

}  // namespace kelbrant::raft
