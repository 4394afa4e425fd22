// Change notifications: tells followers which rows each commit of the state machine has changed, so
// that an index in memory can be updated without reading all rows again.
//
// To start without a gap, call `follow` first, then read the rows in one transaction, and skip
// changes with an applied index that this transaction has seen. Rows that snapshots leave out also
// change outside the state machine, and followers are not told.

#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "base/bytes.h"
#include "base/threads/mutex.h"
#include "graph/error.h"
#include "graph/types.h"

namespace kelbrant::graph {

struct RowChange {
  Cf family;
  ByteView key;
  std::optional<ByteView> value;  // none for a row that has been removed
};

// Called by the thread that applies the log, which waits meanwhile. The commit is visible already,
// but not answered yet, so a client's next request finds the followers up to date.
class FeedFollower {
 public:
  virtual ~FeedFollower() = default;

  // Each changed row once, in no order. Rows of families that only other followers asked for may be
  // among them. The views hold until it returns.
  virtual void on_commit(uint64_t applied_index, std::span<const RowChange> changes) = 0;

  // All rows must be read again, as after a snapshot or a commit larger than `Feed::kMaxBytes`.
  virtual void on_replaced() = 0;
};

class Feed {
 public:
  // Followers of a larger commit get `on_replaced` in place of its rows.
  static constexpr size_t kMaxBytes = 64 << 20;

  // Adds a follower for the shard's lifetime. Waits for a commit under way.
  void follow(std::span<const Cf> families, std::shared_ptr<FeedFollower> follower)
      EXCLUDES(mutex_);

  // For the state machine: commits the transaction and tells its changes.
  Result<> commit(rivize::Txn& txn, const Store& store, uint64_t applied_index) EXCLUDES(mutex_);
  void tell_replaced() EXCLUDES(mutex_);

 private:
  // Copies of a transaction's writes, made before the commit, which frees the originals.
  struct Changes {
    // False if the writes exceed `kMaxBytes`.
    bool collect(const rivize::Txn& txn, const Store& store, std::span<const Cf> families);

    std::vector<RowChange> rows;
    Bytes bytes;
  };

  Mutex mutex_;
  std::vector<std::shared_ptr<FeedFollower>> followers_ GUARDED_BY(mutex_);
  std::vector<Cf> families_ GUARDED_BY(mutex_);  // each once
  Changes changes_ GUARDED_BY(mutex_);           // of the commit under way
};

}  // namespace kelbrant::graph
