// `kelbrant serve`: turns the process into a node.

#pragma once

#include "cli/help.h"
#include "cli/output.h"

namespace kelbrant::cli {

// With the words that follow "serve". Call it before any thread starts. It returns only if the node
// cannot be started: a running one ends with its process.
ExitStatus run_serve(Words words);

}  // namespace kelbrant::cli
