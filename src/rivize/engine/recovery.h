// Opening a database, which is always a recovery: the MANIFEST gives the families and their tables,
// and the logs give whatever came after.

#pragma once

#include <memory>

#include "rivize/engine/db_inner.h"
#include "rivize/error.h"
#include "rivize/options.h"

namespace kelbrant::rivize {

// After a failure nothing stays locked or running.
Result<std::shared_ptr<DbInner>> recover(const Options& options);

}  // namespace kelbrant::rivize
