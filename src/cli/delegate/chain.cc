#include "cli/delegate/chain.h"

#include <algorithm>
#include <utility>

#include <fmt/core.h>

#include "base/files/file.h"
#include "base/log.h"
#include "base/text/base64.h"
#include "base/text/text.h"
#include "inference/model/json.h"

namespace kelbrant::cli {
namespace {

using authz::Delegation;
using authz::KelbrantDid;
using inference::Json;

constexpr uint64_t kMaxDocumentBytes = 16 << 20;

std::unexpected<std::string> failure(std::string text) { return fail(std::move(text)); }

struct Chain {
  std::optional<std::string> group;
  std::vector<DelegationEntry> entries;
  std::vector<Delegation> delegations;
};

DelegateResult<std::string> member(const Json& entry, size_t index, std::string_view name) {
  if (auto text = inference::text_at(entry, {name})) return std::move(*text);
  return failure(fmt::format("proof {} in --chain-from has no {} string", index, name));
}

DelegateResult<Delegation> read_proof(const std::string& envelope, size_t index) {
  const auto bytes = from_base64(envelope);
  if (!bytes || envelope.size() % 4 != 0) {
    return failure(fmt::format("proof {} in --chain-from has a non-base64 envelope", index));
  }
  auto decoded = authz::EncodedDelegation::decode(*bytes);
  if (!decoded) {
    return failure(fmt::format("proof {} in --chain-from is not a UCAN delegation", index));
  }
  return std::move(decoded->delegation);
}

DelegateResult<Chain> read_chain(const std::string& path) {
  const auto text = FileSystem::real().read_file(path, kMaxDocumentBytes);
  if (!text) {
    return failure(fmt::format("cannot read --chain-from {}: {}", path, text.error().message()));
  }
  const auto document = inference::parse_json(*text);
  if (!document) {
    return failure(fmt::format("--chain-from {} is not the JSON `kelbrant delegate` writes: {}",
                               path, document.error()));
  }
  const Json* const list = inference::find_member(*document, "delegations");
  if (!list || !list->is_array()) {
    return failure(
        "--chain-from has no `delegations` array — is it the document `kelbrant delegate` wrote?");
  }
  if (list->empty()) {
    return failure("--chain-from carries no proofs; there is nothing to chain from");
  }
  Chain chain{.group = inference::text_at(*document, {"group"})};
  for (size_t i = 0; i < list->size(); ++i) {
    std::string cid = TRY(member((*list)[i], i, "cid"));
    std::string envelope = TRY(member((*list)[i], i, "envelope"));
    chain.entries.push_back({std::move(cid), std::move(envelope)});
  }
  for (size_t i = 0; i < chain.entries.size(); ++i) {
    chain.delegations.push_back(TRY(read_proof(chain.entries[i].envelope, i)));
  }
  for (size_t i = 1; i < chain.delegations.size(); ++i) {
    const KelbrantDid& issuer = chain.delegations[i].issuer;
    const KelbrantDid& holder = chain.delegations[i - 1].audience;
    if (issuer == holder) continue;
    return failure(
        fmt::format("--chain-from does not link: proof {} is issued by {}, but proof {} delegates "
                    "to {}. Its proofs must be ordered root first",
                    i, issuer.to_text(), i - 1, holder.to_text()));
  }
  return chain;
}

DelegateResult<KelbrantDid> audience_of(const std::string& to, const KelbrantDid& holder) {
  const auto did = KelbrantDid::parse(to);
  if (!did) {
    return failure(fmt::format("invalid --to DID {}: {}", quoted_text(to), did.error().message()));
  }
  if (!did->key()) {
    return failure(
        fmt::format("--to must be a did:key principal, got a subject DID {}. Ask the agent for its "
                    "did:key (the MCP server's `identity` tool returns it)",
                    quoted_text(to)));
  }
  if (*did == holder) {
    return failure(
        "--to is your own key, which would delegate a grant to yourself and achieve "
        "nothing");
  }
  return *did;
}

DelegateResult<authz::Command> command_of(const Options& options, const authz::Command& held) {
  const auto text = options.get("--command");
  if (!text) return held;
  authz::Command command = TRY(parse_command(*text));
  if (command.starts_with(held)) return command;
  return failure(
      fmt::format("--command {0} is not within the grant you hold ({1}). A sub-delegation can only "
                  "narrow: pass something under {1}, or omit --command to pass on exactly what you "
                  "have",
                  quoted_text(trim_white_space(*text)), held.text()));
}

// A delegation expires no later than those before it in the chain.
DelegateResult<uint64_t> expiry_of(const std::string& duration, const Chain& chain) {
  uint64_t expires_s = TRY(expiry_after(TRY(parse_duration_secs(duration))));
  const uint64_t now_s = TRY(expiry_after(0));
  std::optional<uint64_t> earliest;
  for (const Delegation& held : chain.delegations) {
    if (held.expires_s) earliest = std::min(earliest.value_or(*held.expires_s), *held.expires_s);
  }
  if (earliest && *earliest < expires_s) {
    log_line(
        "kelbrant delegate: capping expiry at {} (unix) — the grant you are chaining from expires "
        "then, and a longer sub-delegation could not outlive it",
        *earliest);
    expires_s = *earliest;
  }
  if (expires_s > now_s) return expires_s;
  return failure(
      "the grant in --chain-from has already expired; ask for a fresh one before "
      "sub-delegating it");
}

}  // namespace

DelegateResult<Options> parse_chain_options(Words words) {
  Options options = TRY(Options::parse("delegate", words));
  for (const std::string_view option :
       {"--group", "--subject", "--custodian-key", "--pack-cid", "--diff-cid"}) {
    if (!options.has(option)) continue;
    return failure(
        fmt::format("{} belongs to the custodian mint, not --chain-from. A sub-delegation takes "
                    "its subject and its authority from the grant you chain from",
                    option));
  }
  for (const auto& [option, problem] : {
           std::pair("--chain-from", "--chain-from <file> is required"),
           {"--key", "--key <file> is required: a sub-delegation is signed by YOUR key"},
           {"--to", "--to <did:key> is required"},
           {"--expires",
            "--expires <dur> is required (e.g. 7d). A capability handed to a service must expire "
            "on its own — that, and revocation, are the only ways to take it back"},
       }) {
    if (!options.get(option)) return failure(problem);
  }
  return options;
}

DelegateResult<DelegationDocument> mint_chained(const Options& options) {
  Chain chain = TRY(read_chain(*options.get("--chain-from")));
  const Delegation& held = chain.delegations.back();

  const std::string key_file = *options.get("--key");
  const auto key = authz::read_key_file(key_file);
  if (!key) {
    return failure(message(key.error(), "--key", key_file, "--key", "--key " + key_file));
  }
  const KelbrantDid holder = KelbrantDid::of_key(key->public_key());
  if (held.audience != holder) {
    return failure(
        fmt::format("--chain-from was delegated to {}, but --key {} is {}. You can only "
                    "sub-delegate a grant issued to your own key — check you are chaining from "
                    "your grant and using the key it names",
                    held.audience.to_text(), key_file, holder.to_text()));
  }
  const std::string to = *options.get("--to");
  const KelbrantDid audience = TRY(audience_of(to, holder));
  const authz::Command command = TRY(command_of(options, held.command));
  const uint64_t expires_s = TRY(expiry_of(*options.get("--expires"), chain));
  if (!held.subject) {
    return failure(
        "--chain-from grants over every subject (a wildcard), which this command will not narrow "
        "for you — mint the sub-delegation against an explicit subject instead");
  }
  const authz::Nonce nonce = TRY(random_nonce());
  chain.entries.push_back(DelegationEntry::of(
      authz::build_delegation(*key, audience, held.subject, command, {}, nonce, expires_s)));
  return DelegationDocument{.subject = held.subject->to_text(),
                            .group = std::move(chain.group),
                            .command = command.text(),
                            .audience = to,
                            .delegations = std::move(chain.entries)};
}

}  // namespace kelbrant::cli
