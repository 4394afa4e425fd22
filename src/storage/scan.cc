#include "storage/scan.h"

#include <cstdint>

namespace kelbrant::storage {
namespace {

using rivize::Bound;

// The upper bound lets the engine leave alone every table that lies beyond the prefix.
rivize::Iterator up_to_end_of(ByteView prefix, rivize::Txn& txn, rivize::ColumnFamily& family,
                              Bound lower) {
  const std::optional<Key> end = prefix_end(prefix);
  return txn.new_iterator_bounded(family, lower, end ? Bound::excluded(*end) : Bound{});
}

}  // namespace

std::optional<Key> prefix_end(ByteView prefix) {
  const size_t last = prefix.find_last_not_of('\xff');
  if (last == ByteView::npos) return std::nullopt;
  return Key::of(prefix.substr(0, last), static_cast<uint8_t>(prefix[last] + 1));
}

rivize::Iterator prefix_iterator(rivize::Txn& txn, rivize::ColumnFamily& family, ByteView prefix) {
  return up_to_end_of(prefix, txn, family, Bound::included(prefix));
}

rivize::Iterator key_iterator(rivize::Txn& txn, rivize::ColumnFamily& family, ByteView prefix) {
  rivize::Iterator rows = prefix_iterator(txn, family, prefix);
  rows.skip_values();
  return rows;
}

rivize::Iterator detail::prefix_iterator_after(rivize::Txn& txn, rivize::ColumnFamily& family,
                                               ByteView prefix, ByteView after) {
  return up_to_end_of(prefix, txn, family,
                      after < prefix ? Bound::included(prefix) : Bound::excluded(after));
}

}  // namespace kelbrant::storage
