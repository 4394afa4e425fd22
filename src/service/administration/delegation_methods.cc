// Where agents put the delegations that their calls refer to. Open to all who have some that come
// from the custodian: what is stored lets nobody do anything by itself.

#include <memory>
#include <optional>
#include <utility>

#include "authz/proofs/delegation_store.h"
#include "service/methods.h"

namespace kelbrant::service {
namespace {

using authz::DelegationStore;

edge::Result<pb::PutDelegationsResponse> put(const DelegationStore& store,
                                             pb::PutDelegationsRequest request) {
  TRY(store.put(request.delegations));
  pb::PutDelegationsResponse reply;
  for (pb::DelegationEnvelope& delegation : request.delegations) {
    reply.stored_cids.push_back(std::move(delegation.cid));
  }
  return reply;
}

pb::GetDelegationsResponse get(const DelegationStore& store, pb::GetDelegationsRequest request) {
  pb::GetDelegationsResponse reply;
  for (Bytes& cid : request.cids) {
    std::optional<Bytes> envelope = store.find(cid);
    if (!envelope || !DelegationStore::check(cid, *envelope)) continue;
    reply.delegations.push_back({std::move(cid), std::move(*envelope)});
  }
  return reply;
}

}  // namespace

void delegation_methods(const Collaborators& node, edge::Routes& routes) {
  const auto store = node.delegations;
  if (!store) return;  // a node without a gate has no use for them
  routes.add(pb::DelegationService::kPut, [store](edge::Call&, pb::PutDelegationsRequest request) {
    return put(*store, std::move(request));
  });
  routes.add(
      pb::DelegationService::kGet,
      [store](edge::Call&, pb::GetDelegationsRequest request)
          -> edge::Result<pb::GetDelegationsResponse> { return get(*store, std::move(request)); });
}

}  // namespace kelbrant::service
