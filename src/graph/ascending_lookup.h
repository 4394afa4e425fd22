// Finds the rows under one prefix for keys that are asked for in ascending order. Where they lie
// close together this costs a step of one cursor for each, and not a point read.

#pragma once

#include <optional>

#include "base/bytes.h"
#include "graph/error.h"
#include "storage/scan.h"

namespace kelbrant::graph {

class AscendingLookup {
 public:
  AscendingLookup(rivize::Txn& txn, rivize::ColumnFamily& family, ByteView prefix)
      : rows_(storage::prefix_iterator(txn, family, prefix)) {
    rows_.seek_to_first();
  }

  // The view holds until the next call.
  Result<std::optional<ByteView>> find(ByteView key) {
    for (int steps = 0; rows_.valid(); ++steps) {
      const int order = rows_.key().compare(key);
      if (order > 0) return std::nullopt;
      if (order == 0) return rows_.value();
      steps < kStepsBeforeSeek ? rows_.next() : rows_.seek(key);
    }
    TRY(rows_.status());
    return std::nullopt;
  }

 private:
  // A long run of rows that nobody asks for is cheaper to jump over.
  static constexpr int kStepsBeforeSeek = 16;

  rivize::Iterator rows_;
};

}  // namespace kelbrant::graph
