#include "cli/delegate/command.h"

#include <algorithm>

#include "base/log.h"
#include "cli/delegate/chain.h"
#include "cli/delegate/custodian.h"

namespace kelbrant::cli {
namespace {

ExitStatus misuse(const std::string& problem) {
  return refuse(fmt::format("kelbrant delegate: {}", problem), "delegate");
}

// What to say once the document is in its file.
using Notice = std::string;

DelegateResult<> deliver(const DelegationDocument& document, const std::optional<std::string>& out,
                         const Notice& notice) {
  if (!out) {
    if (print(document.to_text()) != kSuccess) return fail(std::string("nothing was printed"));
    return {};
  }
  if (const auto failure = write_file(*out, document.to_text())) {
    return fail(fmt::format("cannot write {}: {}", *out, *failure));
  }
  write_log_line(notice);
  return {};
}

DelegateResult<> delegate(const Options& options) {
  const DelegationDocument document = TRY(mint(options));
  const auto out = options.get("--out");
  return deliver(document, out,
                 fmt::format("delegation for {} over {} written to {}", document.audience,
                             document.command, out.value_or("")));
}

DelegateResult<> delegate_further(Words words) {
  const Options options = TRY(parse_chain_options(words));
  const DelegationDocument document = TRY(mint_chained(options));
  const auto out = options.get("--out");
  return deliver(document, out,
                 fmt::format("sub-delegation for {} written to {} ({} hops)", document.audience,
                             out.value_or(""), document.delegations.size()));
}

}  // namespace

ExitStatus run_delegate(Words words) {
  if (std::ranges::find(words, "--chain-from") != words.end()) {
    const auto done = delegate_further(words);
    return done ? kSuccess : misuse(done.error());
  }
  const auto options = parse_mint_options(words);
  if (!options) return misuse(options.error());
  const auto done = delegate(*options);
  if (done) return kSuccess;
  log_line("kelbrant delegate: {}", done.error());
  return kFailure;
}

}  // namespace kelbrant::cli
