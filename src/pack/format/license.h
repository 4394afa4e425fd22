// Licence expressions of SPDX 2.3: "MIT", "Apache-2.0 OR (GPL-2.0-only WITH GCC-exception-2.0)".

#pragma once

#include <string>
#include <string_view>

#include "base/result.h"

namespace kelbrant::pack {

// The expression with its identifiers and operators in the letter case of the standard: "mit or
// zlib" becomes "MIT OR Zlib". One that is right already comes back as it is.
kelbrant::Result<std::string> canonical_license(std::string_view expression);

}  // namespace kelbrant::pack
