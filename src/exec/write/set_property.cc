#include "exec/write/set_property.h"

#include <string>
#include <utility>

#include <fmt/core.h>

#include "exec/eval/properties.h"
#include "storage/pvalue.h"

namespace kelbrant::exec {
namespace {

using storage::Timestamp;
using storage::Value;

Result<> set_text(std::string& field, Value value) {
  auto* text = std::get_if<std::string>(&value.variant());
  if (!text) {
    return fail(ExecError::type(fmt::format("expected a string, got {}", value.debug_text())));
  }
  field = std::move(*text);
  return {};
}

template <typename Field>
Result<> set_time(Field& field, const Value& value) {
  if (const auto* number = value.get_if<int64_t>()) {
    field = *number;
  } else if (const auto* time = value.get_if<Timestamp>()) {
    field = time->us;
  } else {
    return fail(ExecError::type(
        fmt::format("expected a timestamp or integer, got {}", value.debug_text())));
  }
  return {};
}

// Another uuid would be another record, and perhaps overwrite it.
Result<> check_uuid(ByteView uuid, Value value) {
  if (TRY(value_to_uuid16(RuntimeValue(std::move(value)))).view() == uuid) return {};
  return fail(ExecError::type("the uuid of a record cannot change"));
}

}  // namespace

Result<> set_node_property(pb::NodeRecord& node, std::string_view key, Value value) {
  if (key == "uuid") return check_uuid(node.uuid, std::move(value));
  if (key == "name") return set_text(node.name, std::move(value));
  if (key == "summary") return set_text(node.summary, std::move(value));
  if (key == "group_id") return set_text(node.group_id, std::move(value));
  if (key == "created_at" || key == "created_at_us") return set_time(node.created_at_us, value);
  node.attributes.insert_or_assign(key, storage::to_pvalue(std::move(value)));
  return {};
}

Result<> set_edge_property(pb::EdgeRecord& edge, std::string_view key, Value value) {
  if (key == "uuid") return check_uuid(edge.edge_uuid, std::move(value));
  if (key == "name") return set_text(edge.name, std::move(value));
  if (key == "fact") return set_text(edge.fact, std::move(value));
  if (key == "group_id") return set_text(edge.group_id, std::move(value));
  if (key == "valid_at") return set_time(edge.t_valid_us, value);
  if (key == "invalid_at") return set_time(edge.t_invalid_us, value);
  if (key == "expired_at") return set_time(edge.t_expired_us, value);
  if (key == "created_at" || key == "t_created_us") return set_time(edge.t_created_us, value);
  edge.attributes.insert_or_assign(key, storage::to_pvalue(std::move(value)));
  return {};
}

}  // namespace kelbrant::exec
