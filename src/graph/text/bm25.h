// The rows of a shard's full-text index: postings (`t_post`), their statistics (`t_stat`), and the
// docid, a small number that an element gets when it is first indexed and keeps until it is wiped
// (`d_docid`). They are replicated, so only the state machine writes them.

#pragma once

#include <cstdint>
#include <optional>

#include "graph/error.h"
#include "graph/text/fields.h"
#include "storage/ids.h"
#include "storage/shard_view.h"

namespace kelbrant::graph {

// Brings the rows from one version of an element to the next. `before` is absent for a new element
// and `after` for a deleted one. After a failure the transaction is fit only to be dropped.
Result<> maintain_postings(const storage::ShardView& at, const storage::Uuid16& element,
                           ElementRef before, ElementRef after);

// The docid of an element, if it has one.
Result<std::optional<uint32_t>> read_docid(const storage::ShardView& at,
                                           const storage::Uuid16& element);

// Takes an element's docid away. It is not given to another element.
Result<> delete_docid(const storage::ShardView& at, const storage::Uuid16& element);

}  // namespace kelbrant::graph
