// How much memory records take. For those who count what callers make the node hold (budget.h): a
// number in a list has a byte or two on the wire, and 40 in memory.

#pragma once

#include <cstdint>

#include "wire/pb/records.h"

namespace kelbrant::storage {

uint64_t memory_of(const pb::PValue& value);
uint64_t memory_of(const pb::NodeRecord& node);
uint64_t memory_of(const pb::EdgeRecord& edge);

}  // namespace kelbrant::storage
