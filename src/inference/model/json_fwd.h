// The name of JSON values, for headers that only pass them on: json.h is slow to compile.

#pragma once

#include <nlohmann/json_fwd.hpp>

namespace kelbrant::inference {

using Json = nlohmann::json;  // the members of an object are in the order of their names

// They stay in the order in which they were added. Models write the members of an answer in that of
// the schema, so requests to them are made of this. A `Json` made of it loses the order.
using OrderedJson = nlohmann::ordered_json;

}  // namespace kelbrant::inference
