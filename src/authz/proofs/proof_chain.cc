#include "authz/proofs/proof_chain.h"

#include <algorithm>
#include <array>
#include <optional>
#include <string_view>
#include <utility>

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

// The pack to which the statement pins a delegation, or null.
const Bytes* demanded_pack(const Statement& statement) {
  constexpr std::array kSelectors = {kPackCid, kBasePackCid, kTargetPackCid};
  if (statement.kind != Statement::Kind::kEqual) return nullptr;
  if (std::ranges::find(kSelectors, statement.selector.text) == kSelectors.end()) return nullptr;
  const auto* pack = statement.value.get_if<Cbor::ByteString>();
  return pack ? &pack->bytes : nullptr;
}

// Adds the packs to which a statement pins a delegation. It must hold for the arguments.
void collect_packs(const Statement& statement, const Cbor& arguments, bool is_by_custodian,
                   PinnedPacks& packs) {
  if (const Bytes* pack = demanded_pack(statement)) {
    packs[*pack] |= is_by_custodian;
  } else if (statement.kind == Statement::Kind::kAnd) {
    for (const Statement& inner : statement.inner) {
      collect_packs(inner, arguments, is_by_custodian, packs);
    }
  } else if (statement.kind == Statement::Kind::kOr &&
             std::ranges::all_of(statement.inner, demanded_pack)) {
    // Of several allowed packs, only those that the call names count.
    for (const Statement& inner : statement.inner) {
      if (check_policy({inner}, arguments)) packs[*demanded_pack(inner)] |= is_by_custodian;
    }
  }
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
  for (const auto& proof : proofs) {
    for (const Statement& statement : proof->delegation.policy) {
      collect_packs(statement, invocation.arguments, proof->is_by_custodian, packs);
    }
  }
  return packs;
}

Statement pack_cid_eq(const Cid& pack) { return equals_pack(kPackCid, pack); }
Statement base_pack_cid_eq(const Cid& pack) { return equals_pack(kBasePackCid, pack); }
Statement target_pack_cid_eq(const Cid& pack) { return equals_pack(kTargetPackCid, pack); }

}  // namespace kelbrant::authz
