// Tells what each commit of the state machine has changed, so that whoever keeps something in
// memory that follows from a shard's rows, such as an index, can patch it.
//
// To begin, follow the feed first, and only then read the rows in one transaction: what is told
// with an applied index that the transaction has seen already is to be passed over. Rows that a
// snapshot leaves out also change in other ways, which are not told.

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
// but not answered yet: what an answered write has changed has always been told before.
class FeedFollower {
 public:
  virtual ~FeedFollower() = default;

  // Each row once, in no order, and perhaps with some of families that others follow. The views
  // hold until it returns.
  virtual void on_commit(uint64_t applied_index, std::span<const RowChange> changes) = 0;

  // So much has changed that all rows are to be read again, as after a snapshot or a large wipe.
  virtual void on_replaced() = 0;
};

class Feed {
 public:
  // A larger change is not told row by row.
  static constexpr size_t kMaxBytes = 64 << 20;

  // For as long as the shard is here. Returns between two commits.
  void follow(std::span<const Cf> families, std::shared_ptr<FeedFollower> follower)
      EXCLUDES(mutex_);

  // For the state machine: commits the transaction and tells its changes.
  Result<> commit(rivize::Txn& txn, const Store& store, uint64_t applied_index) EXCLUDES(mutex_);
  void tell_replaced() EXCLUDES(mutex_);

 private:
  // Copies of what a transaction is about to write: it lets go of its own when it commits.
  struct Changes {
    // False if it is too much.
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
