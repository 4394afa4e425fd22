#include "authz/ucan_gate.h"

#include <algorithm>
#include <semaphore>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

#include <fmt/format.h>

#include "authz/method_commands.h"
#include "authz/proofs/proof_chain.h"
#include "authz/proofs/verified_invocation.h"
#include "authz/visibility.h"
#include "base/threads/mutex.h"
#include "meta/rows.h"
#include "storage/budget.h"

namespace kelbrant::authz {
namespace {

std::unexpected<edge::Status> refuse(const VerifyError& error) {
  return fail(edge::unauthenticated(error.message()));
}

edge::Status missing_delegations(const std::vector<std::string>& cids) {
  return edge::failed_precondition(fmt::format("{}{}", kMissingDelegations, fmt::join(cids, ",")));
}

}  // namespace

// Proofs that are not known yet may take a lot of memory to read, and only computing. So no more
// calls read theirs at once than there are cores.
class UcanGate::Computing {
 public:
  class Turn {
   public:
    explicit Turn(Computing& computing) : free_(computing.free_) { free_.acquire(); }
    ~Turn() { free_.release(); }
    Turn(const Turn&) = delete;
    Turn& operator=(const Turn&) = delete;

   private:
    std::counting_semaphore<>& free_;
  };

 private:
  std::counting_semaphore<> free_{static_cast<ptrdiff_t>(storage::CpuBudget::global().cores())};
};

// A delegation whose signature is good.
struct UcanGate::VerifiedProof : Proof {
  Bytes cid;
  Bytes envelope;  // what was checked
};

// Remembers whose signature is good, since checking one costs more than all else. It holds the
// proofs used last; only those of calls that passed get in, so strangers cannot fill it.
class UcanGate::ProofCache {
 public:
  ProofPointer find(const Bytes& cid) {
    const MutexLock lock(mutex_);
    if (const auto found = young_.find(cid); found != young_.end()) return found->second;
    const auto found = old_.find(cid);
    if (found == old_.end()) return nullptr;
    const ProofPointer proof = found->second;
    insert(proof);
    return proof;
  }

  void add(const ProofPointer& proof) {
    const MutexLock lock(mutex_);
    if (!young_.contains(proof->cid)) insert(proof);
  }

 private:
  using Generation = std::unordered_map<Bytes, ProofPointer>;

  static constexpr size_t kMaxGenerationBytes = 2 << 20;  // of envelopes

  void insert(const ProofPointer& proof) REQUIRES(mutex_) {
    young_bytes_ += proof->envelope.size();
    if (young_bytes_ > kMaxGenerationBytes) {
      old_ = std::exchange(young_, {});
      young_bytes_ = proof->envelope.size();
    }
    young_.emplace(proof->cid, proof);
  }

  Mutex mutex_;
  Generation young_ GUARDED_BY(mutex_);
  Generation old_ GUARDED_BY(mutex_);
  size_t young_bytes_ GUARDED_BY(mutex_) = 0;
};

edge::Result<bool> MetaRevocations::is_revoked(ByteView cid) const {
  rivize::Txn txn = store_->begin();
  const auto revoked = meta::is_revoked(txn, *store_, cid);
  if (!revoked || !is_member_()) return fail(edge::unavailable("revocation list unavailable"));
  return *revoked;
}

UcanGate::UcanGate(std::shared_ptr<const DelegationStore> delegations,
                   const Ed25519PublicKey& custodian,
                   std::shared_ptr<const RevocationSet> revocations, const Clock& clock)
    : delegations_(std::move(delegations)),
      custodian_(custodian),
      revocations_(std::move(revocations)),
      clock_(clock),
      cache_(std::make_unique<ProofCache>()),
      computing_(std::make_unique<Computing>()) {}

UcanGate::~UcanGate() = default;

bool UcanGate::guards(std::string_view path) const { return command_for_method(path) != nullptr; }

edge::Result<> UcanGate::admit(edge::Call& call) const {
  const RequiredCommand* const required = command_for_method(call.path());
  if (!required) return {};
  const Invocation invocation = TRY(read_invocation(call));
  if (!required->admits(invocation.command)) {
    return fail(not_authorized(invocation.command, required->command.text()));
  }
  const std::vector<ProofPointer> verified = TRY(find_proofs(invocation));
  const Proofs proofs(verified.begin(), verified.end());
  if (std::ranges::none_of(proofs, [](const auto& proof) { return proof->is_by_custodian; })) {
    return fail(edge::permission_denied("proof chain is not rooted in the cluster custodian key"));
  }
  TRY(check_structure(invocation, proofs));
  TRY(check_times(invocation, proofs, std::max<int64_t>(clock_.now_ms(), 0)));
  for (size_t i = 0; i < verified.size(); ++i) {
    if (TRY(revocations_->is_revoked(verified[i]->cid))) {
      return fail(edge::permission_denied(
          fmt::format("delegation {} is revoked", invocation.proofs[i].to_text())));
    }
  }
  PinnedPacks packs = pinned_packs(invocation, proofs);
  TRY(check_reach(*required, invocation.subject, packs));
  for (const ProofPointer& proof : verified) cache_->add(proof);

  call.attach(
      visibility_from_invocation(invocation.subject.acl_tag(), invocation.command.is_write()));
  call.attach(VerifiedInvocation{invocation.command, std::move(packs)});
  return {};
}

edge::Result<Invocation> UcanGate::read_invocation(const edge::Call& call) const {
  const auto bytes = call.metadata().binary(kInvocationKey);
  if (!bytes) return fail(edge::unauthenticated(bytes.error().text));
  if (!*bytes) {
    return fail(edge::unauthenticated(fmt::format("missing {} metadata", kInvocationKey)));
  }
  const auto envelope = Envelope::decode(**bytes);
  if (!envelope) return refuse(envelope.error());
  auto invocation = Invocation::from_envelope(*envelope);
  if (!invocation) return refuse(invocation.error());
  if (!envelope->is_signed(custodian_)) return refuse(VerifyError::signature());
  return std::move(*invocation);
}

// The store is asked for each proof at every call, whatever the cache remembers.
edge::Result<std::vector<UcanGate::ProofPointer>> UcanGate::find_proofs(
    const Invocation& invocation) const {
  std::vector<ProofPointer> proofs;
  std::vector<std::pair<size_t, Bytes>> unchecked;  // positions, and what is stored
  std::vector<std::string> missing;
  for (const Cid& cid : invocation.proofs) {
    const Bytes key = cid.to_bytes();
    std::optional<Bytes> envelope = delegations_->find(key);
    if (!envelope) {
      missing.push_back(cid.to_text());
      continue;
    }
    ProofPointer known = cache_->find(key);
    if (known && known->envelope != *envelope) known = nullptr;
    if (!known) unchecked.emplace_back(proofs.size(), std::move(*envelope));
    proofs.push_back(std::move(known));
  }
  if (!missing.empty()) return fail(missing_delegations(missing));
  if (unchecked.empty()) return proofs;

  const Computing::Turn turn(*computing_);
  for (auto& [position, envelope] : unchecked) {
    const Cid& cid = invocation.proofs[position];
    auto decoded = DelegationStore::check(cid.to_bytes(), envelope);
    if (!decoded) return fail(missing_delegations({cid.to_text()}));
    if (!decoded->envelope.is_signed(custodian_)) return refuse(VerifyError::signature());
    const Ed25519PublicKey* const issuer = decoded->delegation.issuer.key();
    proofs[position] = std::make_shared<const VerifiedProof>(
        Proof{std::move(decoded->delegation), !issuer || *issuer == custodian_}, cid.to_bytes(),
        std::move(envelope));
  }
  return proofs;
}

}  // namespace kelbrant::authz
