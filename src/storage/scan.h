// Walks rows in key order and shows each to a visitor, as views that hold until it returns:
//
//   TRY(scan_prefix(txn, store[Cf::kGNode], keys::node_prefix(shard),
//                   [&](ByteView key, ByteView value) { ... }));
//
// A visitor returns nothing, a `Walk`, or a `Result` of either with an error type of its own that
// can be made from the engine's. A scan that could not read every row it was asked for fails: it
// never passes for a shorter one. The visitor may use the transaction; the scan does not see what
// it writes.

#pragma once

#include <expected>
#include <optional>
#include <type_traits>
#include <utility>

#include "base/bytes.h"
#include "base/result.h"
#include "rivize/iterator.h"
#include "rivize/txn.h"
#include "storage/key.h"

namespace kelbrant::storage {

enum class Walk : bool { kStop, kContinue };

// A cursor over the rows whose keys begin with `prefix`, standing on no row yet. For walks that
// skip, go backwards or keep pace with another; the caller checks `status`. The prefix only ends a
// walk: `seek` to a key below it, or `seek_for_prev` to one above, can land outside it.
rivize::Iterator prefix_iterator(rivize::Txn& txn, rivize::ColumnFamily& family, ByteView prefix);

// Like `prefix_iterator`, but every value is empty, so that large ones stay on the disk.
rivize::Iterator key_iterator(rivize::Txn& txn, rivize::ColumnFamily& family, ByteView prefix);

namespace detail {

// Over those of the prefix's rows that come after the key `after`.
rivize::Iterator prefix_iterator_after(rivize::Txn& txn, rivize::ColumnFamily& family,
                                       ByteView prefix, ByteView after);

template <typename Answer>
struct VisitorTraits {
  static constexpr bool kCanFail = false;
  using Error = rivize::Error;
};

template <typename T, typename E>
struct VisitorTraits<std::expected<T, E>> {
  static constexpr bool kCanFail = true;
  using Error = E;
};

template <typename Visitor>
using Answer = std::invoke_result_t<Visitor&, ByteView, ByteView>;

}  // namespace detail

// Success, or the visitor's error type if it has one and otherwise the engine's.
template <typename Visitor>
using ScanResult =
    kelbrant::Result<void, typename detail::VisitorTraits<detail::Answer<Visitor>>::Error>;

// All rows within the cursor's bounds.
template <typename Visitor>
ScanResult<Visitor> scan(rivize::Iterator rows, Visitor&& visit) {
  using Answer = detail::Answer<Visitor>;
  for (rows.seek_to_first(); rows.valid(); rows.next()) {
    if constexpr (std::is_void_v<Answer>) {
      visit(rows.key(), rows.value());
    } else if constexpr (!detail::VisitorTraits<Answer>::kCanFail) {
      if (visit(rows.key(), rows.value()) == Walk::kStop) break;
    } else {
      Answer answer = visit(rows.key(), rows.value());
      if (!answer) return fail(std::move(answer).error());
      if constexpr (!std::is_void_v<typename Answer::value_type>) {
        if (*answer == Walk::kStop) break;
      }
    }
  }
  TRY(rows.status());
  return {};
}

// The rows whose keys begin with `prefix`.
template <typename Visitor>
ScanResult<Visitor> scan_prefix(rivize::Txn& txn, rivize::ColumnFamily& family, ByteView prefix,
                                Visitor&& visit) {
  return scan(prefix_iterator(txn, family, prefix), visit);
}

// The rows of the prefix after the key `after`, which need not begin with the prefix.
template <typename Visitor>
ScanResult<Visitor> scan_prefix_after(rivize::Txn& txn, rivize::ColumnFamily& family,
                                      ByteView prefix, ByteView after, Visitor&& visit) {
  return scan(detail::prefix_iterator_after(txn, family, prefix, after), visit);
}

// The rows from the key `from` up to, and without, the key `to`.
template <typename Visitor>
ScanResult<Visitor> scan_range(rivize::Txn& txn, rivize::ColumnFamily& family, ByteView from,
                               ByteView to, Visitor&& visit) {
  return scan(
      txn.new_iterator_bounded(family, rivize::Bound::included(from), rivize::Bound::excluded(to)),
      visit);
}

// The smallest key above all that begin with `prefix`; nothing if it is empty or all 0xFF.
std::optional<Key> prefix_end(ByteView prefix);

}  // namespace kelbrant::storage
