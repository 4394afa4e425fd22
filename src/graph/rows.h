// Single rows as owned copies. An absent row is an answer, not an error. To look at a row without a
// copy use `Txn::find`; to read many, the visitors of "storage/scan.h".

#pragma once

#include <optional>

#include "base/bytes.h"
#include "graph/error.h"
#include "rivize/txn.h"
#include "wire/codec.h"

namespace kelbrant::graph {

Result<std::optional<Bytes>> get_optional(rivize::Txn& txn, rivize::ColumnFamily& family,
                                          ByteView key);

template <wire::Message Record>
Result<std::optional<Record>> get_record(rivize::Txn& txn, rivize::ColumnFamily& family,
                                         ByteView key) {
  const std::optional<ByteView> row = TRY(txn.find(family, key));
  if (!row) return std::nullopt;
  return wire::decode<Record>(*row);
}

}  // namespace kelbrant::graph
