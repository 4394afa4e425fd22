#include "graph/apply/packs/batches.h"

#include <algorithm>
#include <optional>
#include <set>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "base/hash/cid.h"
#include "graph/apply/checks.h"
#include "graph/apply/packs/artifact.h"
#include "wire/codec.h"

namespace kelbrant::graph {
namespace {

using Op = pb::Effect::Op;

constexpr size_t kRequestIdSize = 16;
constexpr size_t kMaxChunksInBatch = 32;
constexpr std::string_view kGroupPrefix = "pack:";

Result<> validate_canonical_pack_group(std::string_view group_id) {
  TRY(require(group_id.starts_with(kGroupPrefix) && group_id.size() > kGroupPrefix.size(),
              "Pack group must use nonempty pack:<CID>"));
  const auto cid = Cid::from_text(group_id.substr(kGroupPrefix.size()));
  if (cid) return {};
  return fail(invalid_batch(cid.error() == CidError::kNotCanonical
                                ? "Pack group CID is not canonical"
                                : "Pack group contains invalid CID"));
}

Result<> check_request_id(const pb::EffectsBatch& batch) {
  return require(batch.request_id.size() == kRequestIdSize,
                 "privileged Pack request_id must be 16 bytes");
}

bool brings_names(const pb::EffectsBatch& batch) {
  return !batch.interned.empty() || !batch.interned_etypes.empty();
}

// A part of a removal may wipe the records and chunks in `pack_index`, but no fork markers.
Result<> check_cleanup_part(const pb::EffectsBatch& batch) {
  const Key fork_markers = Key::of(keys::tag::Pack::kForkMarker);
  for (const pb::Effect& effect : batch.effects) {
    const pb::WipeRows* rows = effect.op.wipe_rows();
    TRY(require(rows && rows->family == std::to_underlying(Cf::kPackIndex),
                "Pack cleanup wipes rows of Pack inventories only"));
    for (const Bytes& key : rows->keys) {
      TRY(require(!key.starts_with(fork_markers.view()), "Pack cleanup cannot wipe fork markers"));
    }
  }
  return {};
}

Result<> check_end_of_cleanup(const pb::EffectsBatch& batch) {
  TRY(check_request_id(batch));
  TRY(require(batch.effects.size() == 1, "Pack cleanup requires exactly one graph wipe"));
  const pb::WipeData* wipe = batch.effects.front().op.wipe_data();
  TRY(require(wipe != nullptr, "Pack cleanup requires WipeData(Graph)"));
  TRY(require(wipe->category == pb::WipeCategory::kGraph,
              "Pack cleanup requires graph wipe category"));
  TRY(require(wipe->pack_scope_id != 0, "Pack cleanup requires an exact Pack scope"));
  return validate_canonical_pack_group(wipe->group_id);
}

Result<> check_artifact_shape(const pb::EffectsBatch& batch) {
  TRY(require(!brings_names(batch), "Pack artifact batch cannot carry schema assignments"));
  TRY(require(batch.effects.size() <= kMaxChunksInBatch,
              "Pack artifact batch exceeds command-size limit"));
  std::set<uint32_t> ordinals;
  const pb::PutPackArtifactChunk* first = nullptr;
  for (const pb::Effect& effect : batch.effects) {
    const pb::PutPackArtifactChunk* chunk = effect.op.put_pack_artifact_chunk();
    TRY(require(chunk != nullptr, "Pack artifact batch cannot mix graph effects"));
    TRY(validate_pack_artifact_chunk_shape(*chunk));
    TRY(require(ordinals.insert(chunk->ordinal).second,
                "Pack artifact batch contains duplicate ordinal"));
    if (first == nullptr) first = chunk;
    TRY(require(same_pack_artifact_identity(*first, *chunk),
                "Pack artifact batch mixes artifact identities"));
  }
  return {};
}

// Each assignment names an id that the batch uses, and none names one twice.
bool assigns_only(const wire::Map<std::string, uint32_t>& assignments, std::set<uint32_t> used) {
  return std::ranges::all_of(assignments,
                             [&](const auto& pair) { return used.erase(pair.second) > 0; });
}

class InstallShape {
 public:
  Result<> check(const pb::EffectsBatch& batch) {
    for (const pb::Effect& effect : batch.effects) {
      if (effect.op.arm() == Op::kNone) return fail(empty_effect());
      if (const pb::NodeRecord* node = effect.op.put_node()) {
        TRY(add(TRY(checked_uuid(node->uuid)), nodes_, edges_,
                "Pack install contains duplicate node UUID"));
        labels_.insert(node->labels.begin(), node->labels.end());
        TRY(check_owner(node->group_id, node->acl_tag));
      } else if (const pb::EdgeRecord* edge = effect.op.put_edge()) {
        TRY(add(TRY(checked_uuid(edge->edge_uuid)), edges_, nodes_,
                "Pack install contains duplicate edge UUID"));
        etypes_.insert(edge->etype);
        TRY(check_owner(edge->group_id, edge->acl_tag));
      } else {
        return fail(invalid_batch("Pack install accepts only PutNode/PutEdge"));
      }
    }
    TRY(require(assigns_only(batch.interned, std::move(labels_)),
                "Pack install carries unused or duplicate label assignment"));
    return require(assigns_only(batch.interned_etypes, std::move(etypes_)),
                   "Pack install carries unused or duplicate etype assignment");
  }

 private:
  using Uuids = std::unordered_set<Uuid16>;

  static Result<> add(const Uuid16& uuid, Uuids& same_kind, const Uuids& other_kind,
                      std::string_view if_repeated) {
    TRY(require(same_kind.insert(uuid).second, if_repeated));
    return require(!other_kind.contains(uuid), "Pack install UUID aliases node and edge");
  }

  // All records belong to one pack, as one group and one scope.
  Result<> check_owner(std::string_view group_id, ByteView acl_tag) {
    if (!tag_ || group_id != group_id_) TRY(validate_canonical_pack_group(group_id));
    const AclTag tag = TRY(checked_acl_tag(acl_tag));
    TRY(require(tag.kind == AclTag::Kind::kPackScope, "Pack install requires Pack ACL"));
    if (!tag_) {
      group_id_ = group_id;
      tag_ = tag;
    }
    return require(group_id == group_id_ && tag == tag_,
                   "Pack install batch mixes Pack groups or scopes");
  }

  Uuids nodes_;
  Uuids edges_;
  std::set<uint32_t> labels_;
  std::set<uint32_t> etypes_;
  std::string_view group_id_;
  std::optional<AclTag> tag_;
};

// The rules that need the shard's rows.
class StateRules {
 public:
  StateRules(const ShardView& at) : at_(at) {}

  // Installing the same record again is allowed; changing a stored one is not.
  Result<> check_install(const pb::EffectsBatch& batch) {
    for (const pb::Effect& effect : batch.effects) {
      if (const pb::NodeRecord* node = effect.op.put_node()) {
        const Uuid16 uuid = TRY(checked_uuid(node->uuid));
        const auto stored = TRY(stored_node(at_, uuid));
        TRY(require(!stored || *stored == *node,
                    "Pack install cannot overwrite a nonidentical node"));
        TRY(require(!TRY(stored_edge(at_, uuid)), "Pack install node UUID aliases an edge"));
        installed_.emplace(uuid, node);
      } else if (const pb::EdgeRecord* edge = effect.op.put_edge()) {
        const Uuid16 uuid = TRY(checked_uuid(edge->edge_uuid));
        const auto stored = TRY(stored_edge(at_, uuid));
        TRY(require(!stored || *stored == *edge,
                    "Pack install cannot overwrite a nonidentical edge"));
        TRY(require(!TRY(stored_node(at_, uuid)), "Pack install edge UUID aliases a node"));
        TRY(check_endpoint(*edge, edge->src));
        TRY(check_endpoint(*edge, edge->dst));
      }
    }
    return {};
  }

  // Chunk 0 must come first: it says which file the others must belong to.
  Result<> check_artifact(const pb::EffectsBatch& batch) {
    const pb::PutPackArtifactChunk& first = *batch.effects.front().op.put_pack_artifact_chunk();
    const Key opening = keys::pack_artifact_chunk_key(at_.shard, first.pack_scope_id, 0);
    if (const auto row = TRY(at_.find(Cf::kPackIndex, opening))) {
      const auto stored = TRY(wire::decode<pb::PutPackArtifactChunk>(*row));
      TRY(validate_stored_pack_artifact_chunk(stored, 0));
      return require(same_pack_artifact_identity(first, stored),
                     "Pack artifact conflicts with committed identity");
    }
    const auto opens = [](const pb::Effect& effect) {
      return effect.op.put_pack_artifact_chunk()->ordinal == 0;
    };
    return require(std::ranges::any_of(batch.effects, opens),
                   "first Pack artifact batch must include ordinal zero");
  }

 private:
  Result<> check_endpoint(const pb::EdgeRecord& edge, ByteView endpoint) {
    const Uuid16 uuid = TRY(checked_uuid(endpoint));
    std::optional<pb::NodeRecord> stored;
    const pb::NodeRecord* node = nullptr;
    if (const auto installed = installed_.find(uuid); installed != installed_.end()) {
      node = installed->second;
    } else {
      stored = TRY(stored_node(at_, uuid));
      if (!stored) return fail(endpoint_missing("Pack edge endpoint"));
      node = &*stored;
    }
    return require(node->group_id == edge.group_id && node->acl_tag == edge.acl_tag,
                   "Pack edge endpoint is outside its Pack scope");
  }

  const ShardView at_;
  std::unordered_map<Uuid16, const pb::NodeRecord*> installed_;  // by the batch, so far
};

}  // namespace

Result<> check_pack_batch(const ShardView& at, const pb::EffectsBatch& batch) {
  if (!wire::is_known(batch.write_origin)) {
    return fail(unknown_write_origin(std::to_underlying(batch.write_origin)));
  }
  TRY(require(!batch.effects.empty(), "privileged Pack batch must contain an effect"));
  const Op& first = batch.effects.front().op;
  if (batch.write_origin == pb::WriteOrigin::kPackCleanup) {
    TRY(require(!brings_names(batch), "Pack cleanup cannot carry schema assignments"));
    return first.wipe_rows() ? check_cleanup_part(batch) : check_end_of_cleanup(batch);
  }
  TRY(check_request_id(batch));
  StateRules rules(at);
  if (first.put_pack_artifact_chunk()) {
    TRY(check_artifact_shape(batch));
    return rules.check_artifact(batch);
  }
  TRY(InstallShape().check(batch));
  return rules.check_install(batch);
}

}  // namespace kelbrant::graph
