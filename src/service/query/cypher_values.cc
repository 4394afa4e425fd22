#include "service/query/cypher_values.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>
#include <string_view>
#include <utility>
#include <vector>

#include <fmt/core.h>

#include "base/text/excerpt.h"
#include "base/text/text.h"
#include "base/text/utf8.h"
#include "storage/pvalue.h"
#include "storage/uuid.h"

namespace kelbrant::service {
namespace {

namespace google = pb::google;
using exec::RuntimeValue;
using storage::Uuid16;
using storage::Value;

using Entries = std::vector<std::pair<std::string, pb::PValue>>;

// 2^63 itself becomes the largest integer.
std::optional<int64_t> whole_number(double number) {
  constexpr double kLimit = 0x1p63;
  if (!(std::abs(number) <= kLimit) || number != std::trunc(number)) return std::nullopt;
  return number == kLimit ? std::numeric_limits<int64_t>::max() : static_cast<int64_t>(number);
}

Value to_value(google::Value& value) {
  auto& kind = value.kind;
  if (const double* number = kind.number_value()) {
    const std::optional<int64_t> whole = whole_number(*number);
    return whole ? Value(*whole) : Value(*number);
  }
  if (std::string* text = kind.string_value()) return Value(std::move(*text));
  if (const bool* flag = kind.bool_value()) return Value(*flag);
  if (google::Struct* fields = kind.struct_value())
    return Value(struct_to_params(std::move(*fields)));
  if (google::ListValue* list = kind.list_value()) {
    Value::List items;
    items.reserve(list->values.size());
    for (google::Value& item : list->values) items.push_back(to_value(item));
    return Value(std::move(items));
  }
  return Value();
}

// As stored; one that is damaged shows as null.
pb::PValue property(pb::PValue stored) {
  auto value = storage::from_pvalue(std::move(stored));
  return storage::to_pvalue(value ? std::move(*value) : Value());
}

pb::PValue text(std::string value) { return pb::PValue::string_value(std::move(value)); }

pb::PValue uuid_value(ByteView bytes) {
  const auto uuid = Uuid16::from_bytes(bytes);
  return text(uuid ? storage::uuid_text(*uuid) : "<invalid-uuid>");
}

pb::PValue element(Entries fields, const wire::Map<std::string, pb::PValue>& properties) {
  for (const auto& [key, value] : properties) fields.emplace_back(key, property(value));
  return pb::PValue::map_value({wire::Map<std::string, pb::PValue>(std::move(fields))});
}

pb::PValue node_to_pvalue(const exec::Node& node) {
  const pb::NodeRecord& record = node.record;
  return element({{"uuid", text(storage::uuid_text(node.uuid))},
                  {"name", text(record.name)},
                  {"group_id", text(record.group_id)},
                  {"summary", text(record.summary)},
                  {"created_at_us", pb::PValue::timestamp_us(record.created_at_us)}},
                 record.attributes);
}

pb::PValue edge_to_pvalue(const exec::Edge& edge) {
  const pb::EdgeRecord& record = edge.record;
  Entries fields{{"uuid", text(storage::uuid_text(edge.uuid))},
                 {"name", text(record.name)},
                 {"fact", text(record.fact)},
                 {"group_id", text(record.group_id)},
                 {"src", uuid_value(record.src)},
                 {"dst", uuid_value(record.dst)},
                 {"t_created_us", pb::PValue::timestamp_us(record.t_created_us)}};
  for (const auto& [key, time] : {std::pair("t_valid_us", record.t_valid_us),
                                  {"t_invalid_us", record.t_invalid_us},
                                  {"t_expired_us", record.t_expired_us}}) {
    if (time) fields.emplace_back(key, pb::PValue::timestamp_us(*time));
  }
  return element(std::move(fields), record.attributes);
}

pb::PValue path_to_pvalue(const exec::Path& path) {
  const std::vector<exec::NodeRef> nodes = path.nodes();
  const std::vector<exec::EdgeRef> edges = path.edges();
  pb::PList steps;
  for (size_t i = 0; i < nodes.size(); ++i) {
    if (i > 0) steps.items.push_back(edge_to_pvalue(*edges[i - 1]));
    steps.items.push_back(node_to_pvalue(*nodes[i]));
  }
  return pb::PValue::list_value(std::move(steps));
}

class Renderer {
 public:
  explicit Renderer(const RenderLimits& limits) : limits_(limits) {}

  void add(const google::Struct& fields) {
    text_ += '{';
    std::string_view separator;
    for (const auto& [key, value] : fields.fields) {
      text_ += separator;
      text_ += key;
      text_ += '=';
      add(value);
      separator = ", ";
    }
    text_ += '}';
  }

  std::string take() { return std::move(text_); }

 private:
  void add(const google::Value& value) {
    const auto& kind = value.kind;
    if (const double* number = kind.number_value()) {
      const std::optional<int64_t> whole = whole_number(*number);
      text_ += whole ? std::to_string(*whole) : plain_float(*number);
    } else if (const std::string* string = kind.string_value()) {
      add(*string);
    } else if (const bool* flag = kind.bool_value()) {
      text_ += *flag ? "true" : "false";
    } else if (const google::Struct* fields = kind.struct_value()) {
      add(*fields);
    } else if (const google::ListValue* list = kind.list_value()) {
      add(list->values);
    } else {
      text_ += "null";
    }
  }

  void add(const std::string& string) {
    const std::string_view shown = first_characters(string, limits_.string);
    text_ += '"';
    text_ += shown;
    if (shown.size() < string.size()) {
      std::string_view rest = std::string_view(string).substr(shown.size());
      size_t left_out = 0;
      for (; !rest.empty(); ++left_out) take_code_point(rest);
      text_ += fmt::format("…(+{})", left_out);
    }
    text_ += '"';
  }

  void add(const std::vector<google::Value>& items) {
    const size_t shown = std::min(items.size(), limits_.items);
    text_ += '[';
    for (size_t i = 0; i < shown; ++i) {
      if (i > 0) text_ += ", ";
      add(items[i]);
    }
    if (shown < items.size()) text_ += fmt::format(", …(+{} more)", items.size() - shown);
    text_ += ']';
  }

  const RenderLimits& limits_;
  std::string text_;
};

}  // namespace

exec::Params struct_to_params(google::Struct params) {
  exec::Params values;
  values.reserve(params.fields.size());
  for (auto& [key, value] : params.fields) values.emplace(key, to_value(value));
  return values;
}

pb::PValue runtime_value_to_pvalue(const RuntimeValue& value) {
  switch (value.kind()) {
    case RuntimeValue::Kind::kScalar:
      return storage::to_pvalue(*value.scalar());
    case RuntimeValue::Kind::kNode:
      return node_to_pvalue(**value.node());
    case RuntimeValue::Kind::kEdge:
      return edge_to_pvalue(**value.edge());
    case RuntimeValue::Kind::kPath:
      return path_to_pvalue(*value.path());
    case RuntimeValue::Kind::kList: {
      pb::PList list;
      list.items.reserve(value.list()->size());
      for (const RuntimeValue& item : *value.list()) {
        list.items.push_back(runtime_value_to_pvalue(item));
      }
      return pb::PValue::list_value(std::move(list));
    }
    case RuntimeValue::Kind::kNull:
    case RuntimeValue::Kind::kUnbound:
      break;
  }
  return storage::to_pvalue(Value());
}

pb::QuerySummary summary_to_proto(const exec::WriteSummaryInfo& summary) {
  pb::QuerySummary total{.batches_applied = summary.batches_applied};
  for (const exec::StatementSummary& statement : summary.statements) {
    total.rows_affected += statement.rows_affected;
    total.created_uuids.insert(total.created_uuids.end(), statement.created_uuids.begin(),
                               statement.created_uuids.end());
    total.matched_not_created |= statement.matched_not_created;
  }
  return total;
}

void add_elements(const RuntimeValue& value, std::vector<storage::Uuid16>& elements) {
  if (const exec::NodeRef* node = value.node()) {
    elements.push_back((*node)->uuid);
  } else if (const exec::EdgeRef* edge = value.edge()) {
    elements.push_back((*edge)->uuid);
  } else if (const exec::Path* path = value.path()) {
    for (const exec::NodeRef& node : path->nodes()) elements.push_back(node->uuid);
    for (const exec::EdgeRef& edge : path->edges()) elements.push_back(edge->uuid);
  } else if (const RuntimeValue::List* list = value.list()) {
    for (const RuntimeValue& item : *list) add_elements(item, elements);
  }
}

std::string render_params(const google::Struct& params, const RenderLimits& limits) {
  Renderer renderer(limits);
  renderer.add(params);
  const std::string text = renderer.take();
  const std::string_view shown = first_characters(text, limits.text);
  return shown.size() == text.size() ? text : fmt::format("{}…[truncated]", shown);
}

}  // namespace kelbrant::service
