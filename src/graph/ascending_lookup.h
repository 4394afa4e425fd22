// Looks up rows under one prefix by keys in ascending order. One cursor serves all lookups, which
// is cheaper than point reads where the rows lie close together.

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
  // Beyond this many unwanted rows, a seek is cheaper than more steps.
  static constexpr int kStepsBeforeSeek = 16;

  rivize::Iterator rows_;
};

}  // namespace kelbrant::graph
