// The name of JSON values, for headers that only pass them on: json.h is slow to compile.

#pragma once

#include <nlohmann/json_fwd.hpp>

namespace kelbrant::inference {

using Json = nlohmann::json;  // the members of an object are in the order of their names

}  // namespace kelbrant::inference
