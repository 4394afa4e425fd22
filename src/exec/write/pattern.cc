#include "exec/write/pattern.h"

#include <utility>

#include "exec/eval/properties.h"
#include "exec/write/set_property.h"
#include "storage/uuid.h"

namespace kelbrant::exec {

PatternProps::PatternProps(const cypher::ast::Expr* props, Slots& slots) {
  const auto* map = props ? cypher::ast::as<cypher::ast::Map>(*props) : nullptr;
  if (!map) return;
  for (const auto& [key, value] : map->entries) {
    if (key != "uuid") {
      others_.emplace_back(key, compile(*value, slots));
    } else if (!uuid_) {
      uuid_ = compile(*value, slots);
    }
  }
}

Result<Uuid16> PatternProps::uuid(Row& row, ExecContext& context) const {
  return value_to_uuid16(TRY(uuid_->eval(row, context)));
}

template <typename Record>
Result<> PatternProps::apply(Row& row, ExecContext& context, Record& record) const {
  Properties properties;
  properties.reserve(others_.size());
  KeptMemory kept;  // until the record is staged, which counts it
  for (const auto& [key, expression] : others_) {
    const RuntimeValue computed = TRY(expression->eval(row, context));
    TRY(kept.add(context.memory, computed.size()));
    std::optional<Value> value = computed.to_value();
    if (!value) return fail(type_error("pattern property must be a scalar"));
    properties.emplace_back(key, *std::move(value));
  }
  return set_properties(record, std::move(properties));
}

Result<NodeRef> NewNode::stage(const Uuid16& uuid, Row& row, WriteRun& run) const {
  pb::NodeRecord node{.uuid = uuid.to_bytes()};
  TRY(run.add_labels(node, labels_));
  TRY(props_.apply(row, run.context(), node));
  run.summary.created_uuids.push_back(storage::uuid_text(uuid));
  return run.stage_node(std::move(node));
}

Result<EdgeRef> NewEdge::stage(const Uuid16& uuid, const Uuid16& left, const Uuid16& right,
                               Row& row, WriteRun& run) const {
  const uint16_t etype = TRY(run.etype_id(types_.front()));
  pb::EdgeRecord edge{.edge_uuid = uuid.to_bytes(),
                      .etype = etype,
                      .src = (points_left_ ? right : left).to_bytes(),
                      .dst = (points_left_ ? left : right).to_bytes()};
  TRY(props_.apply(row, run.context(), edge));
  run.summary.created_uuids.push_back(storage::uuid_text(uuid));
  return run.stage_edge(std::move(edge));
}

}  // namespace kelbrant::exec
