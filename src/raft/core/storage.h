// How the library reads what a member has made durable. It never writes: the caller does, as each
// `Ready` asks, and may compact the log up to the applied index between any two calls. Entries are
// read for a `Ready`, and by a resigned member in `step`.

#pragma once

#include <cstdint>
#include <vector>

#include "raft/core/error.h"
#include "raft/core/types.h"

namespace kelbrant::raft::core {

struct InitialState {
  HardState hard_state = {};
  ConfState conf = {};
};

class Storage {
 public:
  virtual ~Storage() = default;

  virtual StorageResult<InitialState> initial_state() = 0;

  // The entries of [low, high): the first always, further ones while the sum of `Entry::size` stays
  // within `max_bytes`. `kCompacted` below the first index, `kUnavailable` beyond the last.
  virtual StorageResult<std::vector<Entry>> entries(Index low, Index high, uint64_t max_bytes) = 0;

  // Known from first index - 1 to the last index; the term of index 0 is 0.
  virtual StorageResult<Term> term(Index index) = 0;

  // Of a log without entries: the snapshot's index + 1, and the snapshot's index.
  virtual StorageResult<Index> first_index() = 0;
  virtual StorageResult<Index> last_index() = 0;

  // A snapshot that covers the compacted entry `request_index` and reaches the log's first entry.
  // After `kTemporarilyUnavailable` the leader asks again, once a heartbeat.
  virtual StorageResult<Snapshot> snapshot(Index request_index) = 0;
};

}  // namespace kelbrant::raft::core
