// The single rows that each shard has in `s_meta`. Most hold a number: 8 bytes, little-endian.

#pragma once

#include <cstdint>
#include <string_view>

#include "graph/error.h"
#include "graph/types.h"

namespace kelbrant::graph {

// 0 if there is no row. A row of another size is an error, whose text calls it `name`.
Result<uint64_t> read_meta_number(const ShardView& at, storage::MetaTag tag, std::string_view name);

Result<> write_meta_number(const ShardView& at, storage::MetaTag tag, uint64_t number);

}  // namespace kelbrant::graph
