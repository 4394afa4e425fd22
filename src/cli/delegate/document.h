// The document that `kelbrant delegate` writes: a chain of delegations for an agent to show, and
// for its holder to pass on.

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "authz/keys/did.h"
#include "authz/keys/key_file.h"
#include "authz/proofs/command.h"
#include "authz/proofs/delegation.h"
#include "base/result.h"

namespace kelbrant::cli {

// What went wrong, as the user is told.
template <typename T = void>
using DelegateResult = Result<T, std::string>;

struct DelegationEntry {
  // Of a delegation that was just signed.
  static DelegationEntry of(ByteView envelope);

  std::string cid;  // both in base64
  std::string envelope;
};

struct DelegationDocument {
  std::string to_text() const;

  std::string subject;
  std::optional<std::string> group;  // its name
  std::vector<std::string> pack_cids;
  std::vector<std::string> diff_cids;
  std::string command;
  std::string audience;
  std::vector<DelegationEntry> delegations;  // the custodian's first
};

// "7d", "24h", "90m", "3600s" or "3600".
DelegateResult<uint64_t> parse_duration_secs(std::string_view text);

// That long from now, in seconds since the UNIX epoch.
DelegateResult<uint64_t> expiry_after(uint64_t seconds);

DelegateResult<authz::Command> parse_command(std::string_view text);

DelegateResult<authz::Nonce> random_nonce();

// The error text for the key file that an option names. It calls the key `name`, or `long_name`
// where it matters which file it was.
std::string message(const authz::KeyFileError& error, std::string_view option,
                    const std::string& path, std::string_view name, std::string_view long_name);

}  // namespace kelbrant::cli
