// `kelbrant serve`: turns the process into a node.

#pragma once

#include "cli/help.h"
#include "cli/output.h"

namespace kelbrant::cli {

// With the words that follow "serve". Call it before any thread starts. It returns only if it
// refuses them: the process ends with the node, and at once if that cannot start.
ExitStatus run_serve(Words words);

}  // namespace kelbrant::cli
