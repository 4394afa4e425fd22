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
  kReadUncommitted = 0,  // the same as the next
  kReadCommitted = 1,    // each read sees the latest commits; nothing is checked
  kRepeatableRead = 2,   // reads see the state at begin; nothing is checked
  kSnapshot = 3,         // and the commit fails if a key it writes was written since
  kSerializable = 4,     // or a key it read with `get` or `find`
};

// A point in the history of one open database. Unlike a transaction, it keeps nothing alive.
enum class Moment : uint64_t {};

class Txn {
 public:
  Txn(Txn&&) noexcept;
  Txn& operator=(Txn&&) noexcept;
  ~Txn();

  // A copy of the key's value; `NotFound` if it has none.
  Result<Bytes> get(ColumnFamily& family, ByteView key);

  // The same without a copy, and with absence as an answer. The view holds until the next call on
  // this transaction.
  Result<std::optional<ByteView>> find(ColumnFamily& family, ByteView key);

  // Announces reads of these keys. In a large family a read mostly waits for memory, and here the
  // waits of all overlap. It changes no answer and touches no file. More than `kPrefetchedKeys` at
  // a time would leave the processor's caches again before they are read, and are ignored.
  static constexpr size_t kPrefetchedKeys = 32;
  void prefetch(ColumnFamily& family, std::span<const ByteView> keys);

  // The state at begin. This and the next need a level that reads that state.
  Moment moment() const;

  // For those who keep what they have read: shows the key of each put and remove that was committed
  // between an earlier moment and this transaction's. Only memtables remember that, so once any of
  // them may have been flushed, it shows nothing and returns false.
  [[nodiscard]] bool keys_written_since(ColumnFamily& family, Moment earlier,
                                        FunctionRef<void(ByteView key)> visit);

  // With a `ttl` other than 0 the key reads as deleted once that time has passed.
  Result<> put(ColumnFamily& family, ByteView key, ByteView value,
               std::chrono::nanoseconds ttl = {});
  Result<> remove(ColumnFamily& family, ByteView key);

  // About the memory that the writes so far take until the commit, also those replaced by later
  // ones. It follows from the writes alone, so it is the same on every machine.
  uint64_t size_of_writes() const;

  // Shows what it will commit to the family: each key once, with its value or, if it is removed,
  // nothing.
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
