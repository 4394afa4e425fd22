// `kelbrant delegate`: signs a delegation, either with the custodian's key or, with `--chain-from`,
// with that of somebody who passes on a part of what they were granted.

#pragma once

#include "cli/help.h"
#include "cli/output.h"

namespace kelbrant::cli {

ExitStatus run_delegate(Words words);

}  // namespace kelbrant::cli
