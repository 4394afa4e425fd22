// Opening a database converts its logs if they have the other layout or come from an older version,
// which may be unable to read them from then on. Opening it for reading only does not.

#pragma once

#include "rivize/error.h"
#include "rivize/options.h"

namespace kelbrant::rivize {

// Whether `DB::open` would convert the logs.
Result<bool> would_convert(const Options& options);

}  // namespace kelbrant::rivize
