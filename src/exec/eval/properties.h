// The properties of nodes and relationships as Cypher shows them, and conversions of values that
// stand for something else.

#pragma once

#include <string_view>
#include <vector>

#include "exec/error.h"
#include "exec/value.h"

namespace kelbrant::exec {

// The built-in properties, then the record's attributes; null if it has neither.
Result<RuntimeValue> node_property(const pb::NodeRecord& node, std::string_view key);
Result<RuntimeValue> edge_property(const pb::EdgeRecord& edge, std::string_view key);

// The map that the function `properties` gives. An attribute hides the built-in property of its
// name.
Result<RuntimeValue> properties(const RuntimeValue& value);

// A uuid from a stored record. Fails unless there are 16 bytes.
Result<Uuid16> bytes_to_uuid(ByteView bytes);

// From the text form.
Result<Uuid16> value_to_uuid16(const RuntimeValue& value);

Result<std::vector<float>> as_f32_vector(const RuntimeValue& value);

}  // namespace kelbrant::exec
