// Licence expressions of SPDX 2.3: "MIT", "Apache-2.0 OR (GPL-2.0-only WITH GCC-exception-2.0)".

#pragma once

#include <string>
#include <string_view>

#include "base/result.h"

namespace kelbrant::pack {

// The expression as the standard writes it: "mit or zlib" becomes "MIT OR Zlib", and so do names
// that people use, such as "Apache 2.0", "GPLv3" and "MIT License", and the slash in "MIT/Zlib".
// One that is right already comes back as it is.
kelbrant::Result<std::string> canonical_license(std::string_view expression);

}  // namespace kelbrant::pack
