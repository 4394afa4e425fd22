#include "raft/driver/pending_reads.h"

#include <utility>

namespace kelbrant::raft {
namespace {

void expire_in(auto& reads, Instant now) {
  for (auto read = reads.begin(); read != reads.end();) {
    if (read->second.deadline > now) {
      ++read;
    } else {
      read->second.reply.fail_with(DodError::Kind::kReadIndexTimeout);
      read = reads.erase(read);
    }
  }
}

}  // namespace

void PendingReads::add(const core::Context& context, msg::ReadIndex read) {
  without_index_.emplace(context, std::move(read));
}

void PendingReads::set_index(const core::ReadState& state) {
  if (auto read = without_index_.extract(state.context)) {
    by_index_.emplace(state.index, std::move(read.mapped()));
  }
}

void PendingReads::resolve(Index applied) {
  while (!by_index_.empty() && by_index_.begin()->first <= applied) {
    auto read = by_index_.extract(by_index_.begin());
    read.mapped().reply.send(read.key());
  }
}

void PendingReads::expire(Instant now) {
  expire_in(without_index_, now);
  expire_in(by_index_, now);
}

}  // namespace kelbrant::raft
