// Between a `Value` and the `PValue` that stands for it in records and replies. Both directions
// take their argument over, and keep the bits of a float as they are.

#pragma once

#include <cstdint>

#include "base/result.h"
#include "storage/value.h"
#include "wire/pb/records.h"

namespace kelbrant::storage {

// How many lists and maps may lie inside each other. No decoded record nests as deep.
inline constexpr uint32_t kMaxValueDepth = 128;

// A record that holds the result may nest too deep to be decoded again; `wire::check` tells.
pb::PValue to_pvalue(Value value);

// Of several faults, the first in the order of the elements is reported.
Result<Value> from_pvalue(pb::PValue value);

}  // namespace kelbrant::storage
