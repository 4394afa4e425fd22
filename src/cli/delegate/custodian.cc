#include "cli/delegate/custodian.h"

#include <algorithm>
#include <utility>

#include <fmt/core.h>

#include "authz/method_commands.h"
#include "authz/proofs/proof_chain.h"
#include "base/hash/cid.h"
#include "base/text/text.h"
#include "graph/group_name.h"

namespace kelbrant::cli {
namespace {

using authz::KelbrantDid;

constexpr std::string_view kDefaultCommand = "/admin";

std::unexpected<std::string> failure(std::string text) { return fail(std::move(text)); }

bool is_cluster_wide(const std::string& text) {
  const auto command = authz::Command::parse(text);
  return command && authz::concerns_cluster(*command);
}

DelegateResult<KelbrantDid> subject_of(const Options& options, const std::string& command) {
  if (const auto subject = options.get("--subject")) {
    const auto did = KelbrantDid::parse(*subject);
    if (did) return *did;
    return failure(
        fmt::format("invalid --subject {}: {}", quoted_text(*subject), did.error().message()));
  }
  if (const auto group = options.get("--group")) {
    if (group->empty()) return failure("--group requires a non-empty group name");
    if (!graph::is_group_name(*group)) {
      return failure(
          fmt::format("--group {} is not a name that a group can have: it must not begin with "
                      "did:kelbrant: or hold a zero byte, and its hash must not be 0",
                      quoted_text(*group)));
    }
    if (std::ranges::any_of(*group, [](char c) { return (c & 0x80) != 0; })) {
      return failure(
          fmt::format("--group {} must be ASCII (the emitted JSON cannot escape non-ASCII safely)",
                      quoted_text(*group)));
    }
    if (is_cluster_wide(command)) {
      return failure(
          fmt::format("--group does not fit --command {}, which is a right over the whole cluster",
                      quoted_text(command)));
    }
    return KelbrantDid::of_group(*group);
  }
  if (is_cluster_wide(command)) return KelbrantDid::of_cluster();
  return failure(
      fmt::format("--group <name> (or --subject <did>) is required for command {} (only commands "
                  "for the whole cluster default to did:kelbrant:group:0)",
                  quoted_text(command)));
}

DelegateResult<KelbrantDid> audience_of(const std::string& to) {
  const auto did = KelbrantDid::parse(to);
  if (!did) {
    return failure(fmt::format("invalid --to DID {}: {}", quoted_text(to), did.error().message()));
  }
  if (did->key()) return *did;
  return failure(
      fmt::format("--to must be a did:key principal, got a subject DID {}", quoted_text(to)));
}

DelegateResult<Cid> parse_pack_cid(std::string_view text) {
  auto cid = Cid::from_text(trim_white_space(text));
  if (cid) return std::move(*cid);
  return failure(fmt::format("invalid --pack-cid {}: {}", quoted_text(text),
                             cid.error() == CidError::kInvalid
                                 ? "this is not a CID"
                                 : "a CID is written in lower-case base32"));
}

DelegateResult<authz::Policy> policy_of(const DelegationDocument& document) {
  authz::Policy allowed;
  for (const std::string& pack : document.pack_cids) {
    allowed.push_back(authz::pack_cid_eq(TRY(parse_pack_cid(pack))));
  }
  // A call names one pack, so any of them will do.
  if (allowed.size() > 1) return authz::Policy{authz::Statement::any_of(std::move(allowed))};
  if (document.diff_cids.empty()) return allowed;
  const Cid base = TRY(parse_pack_cid(document.diff_cids[0]));
  const Cid target = TRY(parse_pack_cid(document.diff_cids[1]));
  return authz::Policy{authz::base_pack_cid_eq(base), authz::target_pack_cid_eq(target)};
}

}  // namespace

DelegateResult<Options> parse_mint_options(Words words) {
  Options options = TRY(Options::parse("delegate", words));
  if (options.has("--key")) return failure("unknown argument '--key'");  // without --chain-from
  if (options.get("--subject") && options.get("--group")) {
    return failure("--subject and --group both name the subject; pass only one");
  }
  const size_t diffs = options.all("--diff-cid").size();
  if (diffs > 0 && options.get("--pack-cid")) {
    return failure(
        "--pack-cid and --diff-cid pin different call shapes and cannot be combined; mint one "
        "delegation for each");
  }
  if (diffs != 0 && diffs != 2) {
    return failure(
        fmt::format("--diff-cid must be given exactly twice (base then target), got {}", diffs));
  }
  if (!options.get("--to")) return failure("--to <did:key> is required");
  if (!options.get("--custodian-key")) return failure("--custodian-key <file> is required");
  return options;
}

DelegateResult<DelegationDocument> mint(const Options& options) {
  DelegationDocument document{
      .group = options.get("--group"),
      .pack_cids = options.all("--pack-cid"),
      .diff_cids = options.all("--diff-cid"),
      .command = options.get("--command").value_or(std::string(kDefaultCommand)),
      .audience = *options.get("--to")};
  const KelbrantDid subject = TRY(subject_of(options, document.command));
  document.subject = subject.to_text();
  const KelbrantDid audience = TRY(audience_of(document.audience));
  const authz::Command command = TRY(parse_command(document.command));

  const std::string key_file = *options.get("--custodian-key");
  const auto custodian = authz::read_key_file(key_file);
  if (!custodian) {
    return failure(
        message(custodian.error(), "--custodian-key", key_file, "custodian key", "custodian key"));
  }
  const authz::Nonce nonce = TRY(random_nonce());
  const authz::Policy policy = TRY(policy_of(document));
  std::optional<uint64_t> expires_s;
  if (const auto duration = options.get("--expires")) {
    expires_s = TRY(expiry_after(TRY(parse_duration_secs(*duration))));
  }
  document.delegations = {
      DelegationEntry::of(authz::build_delegation(*custodian, audience, subject, command, policy,
                                                  nonce, expires_s, document.group.value_or("")))};
  return document;
}

}  // namespace kelbrant::cli
