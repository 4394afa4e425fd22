#include "exec/commit_queue.h"

#include <algorithm>
#include <iterator>

#include "wire/codec.h"

namespace kelbrant::exec {
namespace {

// Whether the batch writes no more than is in it, and nobody will ask for its own reply. Several
// such can be one entry of the log: what each may do does not depend on the others.
bool writes_only_itself(const pb::EffectsBatch& batch) {
  return batch.request_id.empty() &&
         std::ranges::all_of(batch.effects, [](const pb::Effect& effect) {
           return effect.op.append_session_message() || effect.op.put_enrichment();
         });
}

}  // namespace

bool CommitRun::has_room(bool keeps_client_waiting) const {
  constexpr uint64_t kMostBytes = 4 << 20;
  const size_t most = keeps_client_waiting ? 4 : 256;
  return size_ < most && bytes_ < kMostBytes;
}

void CommitRun::add(pb::EffectsBatch batch, Done done) {
  // A larger entry saves nothing, and may be more than other members take.
  constexpr uint64_t kMostJoined = 256 << 10;
  const uint64_t bytes = wire::encoded_size(batch);
  const bool may_join = writes_only_itself(batch);
  if (may_join && joined_ > 0 && joined_ + bytes <= kMostJoined) {
    std::ranges::move(batch.effects, std::back_inserter(entries_.back().effects));
    joined_ += bytes;
  } else {
    entries_.push_back(std::move(batch));
    waiting_.emplace_back();
    joined_ = may_join ? bytes : 0;
  }
  waiting_.back().push_back(std::move(done));
  bytes_ += bytes;
  ++size_;
}

void CommitRun::answer(std::span<const Result<graph::ApplyReply>> outcomes) {
  for (size_t i = 0; i < outcomes.size(); ++i) {
    const Result<> outcome = outcomes[i] ? Result<>() : fail(outcomes[i].error());
    for (Done& done : waiting_[i]) std::exchange(done, nullptr)(outcome);
  }
}

}  // namespace kelbrant::exec
