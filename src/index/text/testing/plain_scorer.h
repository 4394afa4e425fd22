// The same search as `scorer.h`, in the plainest way: it reads all rows anew and scores every
// document. What both find must be equal to the last bit.

#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "graph/acl.h"
#include "index/text/scorer.h"
#include "storage/store.h"

namespace kelbrant::index {

// All hits of the query in the field, in the order of the results.
std::vector<TextHit> plain_search(const storage::Store& store, uint32_t shard, uint8_t field,
                                  const Query& query, const graph::AclFilter& filter);

}  // namespace kelbrant::index
