// The form in which a scalar value stands inside an index key: within one kind the bytes sort as
// the values do, and no encoding is the beginning of another. See docs/store.md.

#pragma once

#include <string>
#include <string_view>

#include "base/bytes.h"
#include "base/result.h"
#include "storage/value.h"

namespace kelbrant::storage::ordval {

// Lists and maps have no order.
struct Unordered {
  Value::Kind kind;

  // "List" or "Map".
  std::string message() const { return std::string(kind_name(kind)); }
};

kelbrant::Result<Bytes, Unordered> encode(const Value& value);

// What `encode` gives for a string, without making a `Value` of it first.
Bytes encode_string(std::string_view text);

}  // namespace kelbrant::storage::ordval
