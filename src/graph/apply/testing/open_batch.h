// A batch under way, for tests and benchmarks that call the handlers of effects one by one. It may
// change records of packs, too.

#pragma once

#include <cstdint>
#include <utility>

#include "base/testing/test.h"
#include "graph/apply/context.h"

namespace kelbrant::graph {

class OpenBatch {
 public:
  OpenBatch(const Store& store, uint32_t shard, uint64_t log_index = 1)
      : txn(store.begin(rivize::IsolationLevel::kRepeatableRead)),
        ctx{{txn, store, shard}, pb::WriteOrigin::kPackInstall, log_index} {}

  rivize::Txn txn;
  ApplyContext ctx;
};

}  // namespace kelbrant::graph
