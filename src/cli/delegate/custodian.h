// Grants that the custodian signs. A chain begins with one.

#pragma once

#include "cli/delegate/document.h"
#include "cli/options.h"

namespace kelbrant::cli {

// Fails if the options themselves are wrong.
DelegateResult<Options> parse_mint_options(Words words);

DelegateResult<DelegationDocument> mint(const Options& options);

}  // namespace kelbrant::cli
