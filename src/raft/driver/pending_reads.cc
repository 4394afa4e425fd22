#include "raft/driver/pending_reads.h"

#include <utility>

namespace kelbrant::raft {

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

template <typename Ends>
void PendingReads::fail_if(Ends ends, Error::Kind why, Gone gone) {
  const auto fail_in = [&](auto& reads, auto told) {
    for (auto read = reads.begin(); read != reads.end();) {
      if (!ends(read->second)) {
        ++read;
        continue;
      }
      told(read->first);
      read->second.reply.fail_with(why);
      read = reads.erase(read);
    }
  };
  fail_in(without_index_, gone);
  fail_in(by_index_, [](Index) {});
}

// Also fails reads that have their index. This member may soon have applied more than the next
// leader, and a client must not see the newer state first and then the older.
void PendingReads::step_down(Gone gone) {
  const auto needs_leader = [](const msg::ReadIndex& read) {
    return read.reader == Reader::kLeader;
  };
  fail_if(needs_leader, Error::Kind::kNotLeader, gone);
}

void PendingReads::expire(Instant now, Gone gone) {
  const auto is_late = [now](const msg::ReadIndex& read) { return read.deadline <= now; };
  fail_if(is_late, Error::Kind::kReadIndexTimeout, gone);
}

void PendingReads::stop(Gone gone) {
  fail_if([](const msg::ReadIndex&) { return true; }, Error::Kind::kStopped, gone);
}

}  // namespace kelbrant::raft
