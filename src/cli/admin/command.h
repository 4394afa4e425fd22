// `kelbrant admin`: asks a running node to wipe data or to merge entities.

#pragma once

#include "cli/help.h"
#include "cli/output.h"

namespace kelbrant::cli {

// With the words that follow "admin".
ExitStatus run_admin(Words words);

}  // namespace kelbrant::cli
