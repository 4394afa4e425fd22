#include "raft/driver/apply_pipeline.h"

#include <algorithm>
#include <functional>
#include <iterator>
#include <utility>

namespace kelbrant::raft {

void ApplyPipeline::enqueue_committed(std::vector<Entry> entries) {
  for (auto first = entries.begin(); first != entries.end();) {
    const auto end = std::find_if(first, entries.end() - 1, std::mem_fn(&Entry::is_change)) + 1;
    backlog_.emplace_back(std::move_iterator(first), std::move_iterator(end));
    first = end;
  }
}

void ApplyPipeline::try_dispatch() {
  if (disconnected_) return backlog_.clear();
  for (; !backlog_.empty() && !change_ && unconfirmed_ < kMaxUnconfirmedBatches;
       backlog_.pop_front()) {
    cmd::Apply batch{std::move(backlog_.front()), {}};
    batch.replies.reserve(batch.entries.size());
    for (const Entry& entry : batch.entries) {
      Proposal proposal = proposals_.take(entry);
      batch.replies.push_back(std::move(proposal.applied));
      if (entry.is_change()) change_ = {entry, std::move(proposal.changed)};  // it is the last
    }
    dispatched_ = batch.entries.back().index;
    ++unconfirmed_;
    thread_.send(std::move(batch));
  }
}

std::optional<ApplyPipeline::DueChange> ApplyPipeline::integrate_confirmation(
    const msg::AppliedBatch& batch) {
  --unconfirmed_;
  if (!change_ || change_->entry.index > batch.up_to) return std::nullopt;
  return std::exchange(change_, std::nullopt);
}

void ApplyPipeline::restore(Index index, Lease image) {
  backlog_.clear();
  abandon_proposals();
  dispatched_ = restoring_to_ = index;
  thread_.send(cmd::Restore{index, std::move(image)});
}

void ApplyPipeline::disconnect() {
  disconnected_ = true;
  abandon_proposals();
  member_.log(": apply thread disconnected — group inoperable");
}

void ApplyPipeline::abandon_proposals() {
  proposals_.drop_after(0);
  if (change_) change_->reply.fail_with(Error::Kind::kSteppedDown);
  change_.reset();
}

}  // namespace kelbrant::raft
