// The rows of a shard's full-text index: postings (`t_post`) and their statistics (`t_stat`). They
// are replicated, so only the state machine writes them.

#pragma once

#include <cstdint>

#include "base/bytes.h"
#include "graph/error.h"
#include "graph/text/fields.h"
#include "storage/ids.h"
#include "storage/store.h"

namespace kelbrant::graph {

// Brings the rows from one version of an element to the next. `before` is absent for a new element
// and `after` for a deleted one. After a failure the transaction is fit only to be dropped.
Result<> maintain_postings(rivize::Txn& txn, const storage::Store& store, uint32_t shard,
                           const storage::Uuid16& element, ElementRef before, ElementRef after);

}  // namespace kelbrant::graph
