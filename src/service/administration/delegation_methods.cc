// Where agents put the delegations that their calls refer to. Open to all who have some that come
// from the custodian: what is stored lets nobody do anything by itself.

#include <memory>
#include <optional>
#include <unordered_set>
#include <utility>

#include "authz/proofs/delegation_store.h"
#include "service/methods.h"

namespace kelbrant::service {
namespace {

using authz::DelegationStore;

constexpr size_t kMaxRequestBytes = 1 << 20;
constexpr size_t kMaxAnswerBytes = 4 << 20;

edge::Result<pb::PutDelegationsResponse> put(const DelegationStore& store,
                                             pb::PutDelegationsRequest request) {
  TRY(store.put(request.delegations));
  pb::PutDelegationsResponse reply;
  for (pb::DelegationEnvelope& delegation : request.delegations) {
    reply.stored_cids.push_back(std::move(delegation.cid));
  }
  return reply;
}

// Each once, however often it is named.
edge::Result<pb::GetDelegationsResponse> get(const DelegationStore& store,
                                             pb::GetDelegationsRequest request) {
  std::unordered_set<Bytes> seen;
  size_t size = 0;
  pb::GetDelegationsResponse reply;
  for (Bytes& cid : request.cids) {
    if (!seen.insert(cid).second) continue;
    std::optional<Bytes> envelope = store.find(cid);
    if (!envelope || !DelegationStore::check(cid, *envelope)) continue;
    size += envelope->size();
    if (size > kMaxAnswerBytes) {
      return fail(edge::resource_exhausted("these delegations exceed 4 MiB; ask for fewer"));
    }
    reply.delegations.push_back({std::move(cid), std::move(*envelope)});
  }
  return reply;
}

}  // namespace

void delegation_methods(const Collaborators& node, edge::Routes& routes) {
  const auto store = node.delegations;
  if (!store) return;  // a node without a gate has no use for them
  const edge::MethodOptions options{.traffic = edge::Traffic::kStrangers,
                                    .max_request_bytes = kMaxRequestBytes};
  routes.add(
      pb::DelegationService::kPut,
      [store](edge::Call&, pb::PutDelegationsRequest request) {
        return put(*store, std::move(request));
      },
      options);
  routes.add(
      pb::DelegationService::kGet,
      [store](edge::Call&, pb::GetDelegationsRequest request) {
        return get(*store, std::move(request));
      },
      options);
}

}  // namespace kelbrant::service
