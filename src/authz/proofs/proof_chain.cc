#include "authz/proofs/proof_chain.h"

#include <algorithm>
#include <optional>
#include <string_view>
#include <utility>
#include <variant>

#include <fmt/format.h>

#include "settings/catalog.h"

namespace kelbrant::authz {
namespace {

constexpr uint64_t kClockSkewMs = settings::constant("authz.ucan.clock_skew_ms");

constexpr std::string_view kPackCid = ".pack_cid";
constexpr std::string_view kBasePackCid = ".base_pack_cid";
constexpr std::string_view kTargetPackCid = ".target_pack_cid";

Statement equals_pack(std::string_view selector, const Cid& pack) {
  return Statement::equal(selector, Cbor::ByteString{pack.to_bytes()});
}

edge::Status refusal(std::string_view text) {
  return edge::permission_denied(fmt::format("structural check failed: {}", text));
}

edge::Result<> refuse(std::string_view text) { return fail(refusal(text)); }

edge::Status not_rooted() {
  return edge::permission_denied("proof chain is not rooted in the cluster custodian key");
}

// Finds a UCAN promise, which stands for the result of another invocation and is not supported.
std::optional<std::string> find_promise(const Cbor& value) {
  if (const auto* list = value.get_if<Cbor::List>()) {
    for (const Cbor& item : *list) {
      if (auto found = find_promise(item)) return found;
    }
  }
  const auto* map = value.get_if<Cbor::Map>();
  if (!map) return std::nullopt;
  for (const auto& [key, item] : map->entries()) {
    for (const auto& [promise, name] :
         {std::pair("await/ok", "ok"), {"await/err", "err"}, {"await/*", "any"}}) {
      if (map->entries().size() == 1 && key == promise && item.get_if<Cid>()) {
        return fmt::format("Waiting on an `{}` promise {}", name, item.debug_text());
      }
    }
    if (auto found = find_promise(item)) return found;
  }
  return std::nullopt;
}

// Seconds as milliseconds; they are at most 2⁵³, so this always fits.
uint64_t ms(uint64_t seconds) { return seconds * 1000; }

// The pack argument that the statement is about, or null.
const std::string* pack_argument(const Statement& statement) {
  if (statement.selector.steps.empty()) return nullptr;
  const auto* field = std::get_if<Selector::Field>(&statement.selector.steps.front().what);
  if (!field) return nullptr;
  for (const std::string_view selector : {kPackCid, kBasePackCid, kTargetPackCid}) {
    if (field->name == selector.substr(1)) return &field->name;
  }
  return nullptr;
}

// Whoever puts any condition on a pack argument pins the delegation to the pack that the invocation
// names there. The statement must hold for the arguments.
void collect_packs(const Statement& statement, const Cbor::Map& arguments, bool is_by_custodian,
                   PinnedPacks& packs) {
  using Kind = Statement::Kind;
  if (statement.kind == Kind::kAnd || statement.kind == Kind::kOr || statement.kind == Kind::kNot) {
    for (const Statement& inner : statement.inner) {
      collect_packs(inner, arguments, is_by_custodian, packs);
    }
    return;
  }
  const std::string* const name = pack_argument(statement);
  if (!name) return;
  const Cbor* const argument = arguments.find(*name);
  const auto* const pack = argument ? argument->get_if<Cbor::ByteString>() : nullptr;
  // No pack has an empty CID, so a condition that holds without a pack allows none.
  packs[pack ? pack->bytes : Bytes()] |=
      is_by_custodian && pack && statement.kind == Kind::kEqual && statement.value == *argument;
}

}  // namespace

edge::Result<> ChainWalk::follow(const Proof& proof) {
  const Delegation& link = proof.delegation;
  const bool is_first = !std::exchange(has_begun_, true);
  if (is_first && !proof.is_by_custodian) return fail(not_rooted());
  if (link.subject && *link.subject != invocation_.subject) {
    return refuse("subject not allowed by proof");
  }
  // The custodian's own key may begin a chain for every subject.
  if (link.issuer != expected_issuer_ && !(is_first && link.issuer.key())) {
    return refuse("invalid proof issuer chain");
  }
  if (!invocation_.command.starts_with(link.command)) {
    return refuse(fmt::format("command mismatch: expected {}, found {}", link.command.debug_text(),
                              invocation_.command.debug_text()));
  }
  const auto policy = check_policy(link.policy, invocation_.arguments);
  if (!policy) return refuse(policy.error().message());
  expected_issuer_ = link.audience;
  return {};
}

edge::Result<> ChainWalk::arrive() const {
  if (!has_begun_) return fail(not_rooted());
  if (invocation_.issuer != expected_issuer_) return refuse("invalid proof issuer chain");
  if (const auto promise = find_promise(invocation_.arguments)) return refuse(*promise);
  return {};
}

edge::Result<> check_expiry(std::optional<uint64_t> expires_s, uint64_t now_ms) {
  if (!expires_s || now_ms <= ms(*expires_s)) return {};
  return fail(edge::failed_precondition(
      fmt::format("link expired: now_ms={} > exp_ms={}", now_ms, ms(*expires_s))));
}

edge::Result<> check_times(const Delegation& delegation, uint64_t now_ms) {
  TRY(check_expiry(delegation.expires_s, now_ms));
  const auto not_before_s = delegation.not_before_s;
  if (!not_before_s || now_ms + kClockSkewMs >= ms(*not_before_s)) return {};
  return fail(edge::failed_precondition(
      fmt::format("link not yet valid: now_ms={} < nbf_ms={}", now_ms, ms(*not_before_s))));
}

edge::Result<std::string> signed_group_name(const Proofs& proofs) {
  std::string name;
  for (const auto& proof : proofs) {
    const std::string& signed_name = proof->delegation.group_name;
    if (signed_name.empty()) continue;
    if (!name.empty() && name != signed_name) return fail(refusal("proofs name different groups"));
    name = signed_name;
  }
  return name;
}

PinnedPacks pinned_packs(const Invocation& invocation, const Proofs& proofs) {
  PinnedPacks packs;
  const auto* const arguments = invocation.arguments.get_if<Cbor::Map>();
  for (const auto& proof : proofs) {
    for (const Statement& statement : proof->delegation.policy) {
      collect_packs(statement, *arguments, proof->is_by_custodian, packs);
    }
  }
  return packs;
}

Statement pack_cid_eq(const Cid& pack) { return equals_pack(kPackCid, pack); }
Statement base_pack_cid_eq(const Cid& pack) { return equals_pack(kBasePackCid, pack); }
Statement target_pack_cid_eq(const Cid& pack) { return equals_pack(kTargetPackCid, pack); }

}  // namespace kelbrant::authz
