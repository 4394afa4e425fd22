// Sub-delegation: a holder passes on a grant, narrower or shorter, without the custodian.

#pragma once

#include "cli/delegate/document.h"
#include "cli/options.h"

namespace kelbrant::cli {

DelegateResult<Options> parse_chain_options(Words words);

DelegateResult<DelegationDocument> mint_chained(const Options& options);

}  // namespace kelbrant::cli
