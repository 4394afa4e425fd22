#include "graph/apply/authorize.h"

#include "graph/apply/checks.h"
#include "wire/codec.h"
#include "wire/pb/projections.h"

namespace kelbrant::graph {
namespace {

template <typename TagProjection>
Result<bool> authorize_record(const ApplyContext& ctx, Cf family, const Uuid16& uuid) {
  const auto row = TRY(ctx.find(family, keys::uuid_key(ctx.shard, uuid)));
  if (!row) return false;
  TRY(authorize(ctx, TRY(stored_acl_tag(TRY(wire::decode<TagProjection>(*row)).acl_tag))));
  return true;
}

}  // namespace

Result<> authorize(const ApplyContext& ctx, const AclTag& tag) {
  const bool is_refused =
      tag.kind == AclTag::Kind::kPackScope && ctx.write_origin == pb::WriteOrigin::kNormal;
  return is_refused ? Result<>(fail(immutable_pack_record())) : Result<>();
}

Result<bool> authorize_node(const ApplyContext& ctx, const Uuid16& uuid) {
  return authorize_record<pb::NodeTagProjection>(ctx, Cf::kGNode, uuid);
}

Result<bool> authorize_edge(const ApplyContext& ctx, const Uuid16& uuid) {
  return authorize_record<pb::EdgeTagProjection>(ctx, Cf::kGEdge, uuid);
}

Result<> authorize_element(const ApplyContext& ctx, const Uuid16& uuid) {
  TRY(authorize_node(ctx, uuid));
  TRY(authorize_edge(ctx, uuid));
  return {};
}

}  // namespace kelbrant::graph
