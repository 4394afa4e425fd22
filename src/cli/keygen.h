// `kelbrant keygen`: makes the key of a cluster's custodian, or that of an operator or agent.

#pragma once

#include "cli/help.h"
#include "cli/output.h"

namespace kelbrant::cli {

ExitStatus run_keygen(Words words);

}  // namespace kelbrant::cli
