// An optimistic transaction over any families of one database. Writes wait in the transaction,
// where its own reads see them, until `commit`; no lock is held before that, and dropping the
// transaction is the rollback. One thread at a time.

#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>

#include "base/bytes.h"
#include "base/function_ref.h"
#include "rivize/error.h"
#include "rivize/iterator.h"

namespace kelbrant::rivize {

// One ordered key space. It belongs to its database, and callers only pass it around.
class ColumnFamily;

struct DbInner;

enum class IsolationLevel : uint8_t {
  kReadUncommitted = 0,  // the same as kReadCommitted
  kReadCommitted = 1,    // each read sees the latest commits; nothing is checked
  kRepeatableRead = 2,   // reads see the state at begin; nothing is checked
  kSnapshot = 3,         // as above, and the commit fails if a key it writes was written since
  kSerializable = 4,     // as above, or if a key it read with `find` was
};

// A point in the history of one open database. Unlike a transaction, it keeps no version alive.
enum class Moment : uint64_t {};

class Txn {
 public:
  Txn(Txn&&) noexcept;
  Txn& operator=(Txn&&) noexcept;
  ~Txn();

  // The key's value, if it has one. The view holds until the next call on this transaction.
  Result<std::optional<ByteView>> find(ColumnFamily& family, ByteView key);

  // Prefetches the memory that reads of these keys will need, so that their cache misses overlap.
  // It changes no result and reads no file. Keys after the first `kPrefetchedKeys` are ignored: the
  // processor's caches would evict them again before they are read.
  static constexpr size_t kPrefetchedKeys = 32;
  void prefetch(ColumnFamily& family, std::span<const ByteView> keys);

  // When the transaction began. This and the next two need `kRepeatableRead` or above.
  Moment moment() const;

  // For keeping caches up to date: visits the key of each put and remove that was committed between
  // `earlier` and this transaction's moment. Only memtables know that order, so it returns false
  // and visits nothing if one of those writes may have been flushed.
  [[nodiscard]] bool keys_written_since(ColumnFamily& family, Moment earlier,
                                        FunctionRef<void(ByteView key)> visit);

  // Whether the key may have another value than at `other`, before or after this transaction's
  // moment. Takes much less time than `find`, as it looks only where new versions are: for trusting
  // again what was once derived from rows.
  bool may_differ(ColumnFamily& family, Moment other, ByteView key);

  // With a `ttl` other than 0 the key reads as deleted once that time has passed.
  Result<> put(ColumnFamily& family, ByteView key, ByteView value,
               std::chrono::nanoseconds ttl = {});
  Result<> remove(ColumnFamily& family, ByteView key);

  // Whether the transaction should end: what others have replaced since it began is kept for it,
  // and that is too much (`Options::most_kept_for_readers`). Nobody is ended by force, so whoever
  // reads for callers asks now and then. Also needs `kRepeatableRead` or above.
  bool is_overdue() const;

  // Estimates the memory that the uncommitted writes take, overwritten ones included. It depends on
  // the writes alone, so it is the same on every machine.
  uint64_t size_of_writes() const;

  // Visits the writes that `commit` will make to the family: each key once, with its value, or
  // nullopt if it is removed.
  void for_each_write(const ColumnFamily& family,
                      FunctionRef<void(ByteView key, std::optional<ByteView> value)> visit) const;

  // An iterator sees the writes made before it, and may outlive the transaction.
  Iterator new_iterator(ColumnFamily& family) { return new_iterator_bounded(family, {}, {}); }
  Iterator new_iterator_bounded(ColumnFamily& family, Bound lower, Bound upper);

  // Makes all writes visible at once and returns when they are, or fails and makes none visible.
  Result<> commit();

 private:
  friend class DB;
  class Impl;
  Txn(std::shared_ptr<DbInner> db, IsolationLevel isolation);

  std::unique_ptr<Impl> impl_;
};

}  // namespace kelbrant::rivize
