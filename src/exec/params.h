#pragma once

#include "storage/value.h"

namespace kelbrant::exec {

// The parameters of a script by name, without "$".
using Params = storage::Value::Map;

}  // namespace kelbrant::exec
