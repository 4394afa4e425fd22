#include "graph/apply/attributes.h"

#include <bit>
#include <cmath>
#include <limits>
#include <optional>

#include "graph/apply/authorize.h"
#include "graph/apply/checks.h"
#include "graph/attributes.h"
#include "storage/pvalue.h"

namespace kelbrant::graph {
namespace {

using storage::to_pvalue;
using storage::Value;

// These read a record, let `change` have its attributes, and write it back. False if there is none.

template <typename Change>
Result<bool> change_node(ApplyContext& ctx, const Uuid16& uuid, Change change) {
  std::optional<pb::NodeRecord> node = TRY(stored_node(ctx, uuid));
  if (!node) return false;
  change(node->attributes);
  TRY(ctx.txn.put(ctx.store[Cf::kGNode], keys::node_key(ctx.shard, uuid),
                  TRY(encode_checked_node(*node))));
  return true;
}

template <typename Change>
Result<bool> change_edge(ApplyContext& ctx, const Uuid16& uuid, Change change) {
  std::optional<pb::EdgeRecord> edge = TRY(stored_edge(ctx, uuid));
  if (!edge) return false;
  change(edge->attributes);
  TRY(ctx.txn.put(ctx.store[Cf::kGEdge], keys::edge_key(ctx.shard, uuid),
                  TRY(encode_checked_edge(*edge))));
  return true;
}

void set_or_clear_tier(Attributes& attributes, uint32_t tier, bool restore) {
  if (restore) {
    attributes.erase(kDegradationTier);
  } else {
    attributes.insert_or_assign(kDegradationTier, to_pvalue(Value(int64_t{tier})));
  }
}

}  // namespace

Result<> degrade_element(ApplyContext& ctx, const pb::DegradeElement& effect) {
  const Uuid16 uuid = TRY(checked_uuid(effect.element_uuid));
  TRY(authorize_element(ctx, uuid));
  const auto change = [&](Attributes& attributes) {
    set_or_clear_tier(attributes, effect.tier, effect.restore);
  };
  const bool found =
      TRY(effect.is_edge ? change_edge(ctx, uuid, change) : change_node(ctx, uuid, change));
  if (!found) {
    return fail(invalid_batch(effect.is_edge ? "degrade_element edge not found"
                                             : "degrade_element node not found"));
  }
  return {};
}

Result<> put_hebbian_weight(ApplyContext& ctx, const pb::PutHebbianWeight& effect) {
  const Uuid16 uuid = TRY(checked_uuid(effect.edge_uuid));
  TRY(authorize_element(ctx, uuid));
  const double weight = std::bit_cast<float>(effect.weight_bits);
  TRY(change_edge(ctx, uuid, [&](Attributes& attributes) {
    attributes.insert_or_assign(kHebbianWeight, to_pvalue(Value(weight)));
    attributes.insert_or_assign(kHebbianPotentiated, to_pvalue(Value(effect.potentiated)));
  }));
  return {};
}

float hebbian_weight_of(const Attributes& attributes) {
  const pb::PValue* stored = attributes.get(kHebbianWeight);
  const double* weight = stored ? stored->kind.float_value() : nullptr;
  const bool fits = weight && std::abs(*weight) <= std::numeric_limits<float>::max();
  return fits ? static_cast<float>(*weight) : 0;
}

}  // namespace kelbrant::graph
