#include "exec/testing/graph_fixture.h"

#include <fmt/core.h>

#include "base/text/text.h"

namespace kelbrant::exec {
namespace {

template <typename Items, typename Text>
std::string joined(const Items& items, std::string_view separator, Text text) {
  std::string joined;
  for (const auto& item : items) {
    if (&item != &*items.begin()) joined += separator;
    joined += text(item);
  }
  return joined;
}

std::string shown(const Value& value) {
  if (const auto* text = value.get_if<std::string>()) return quoted_text(*text);
  if (const auto* number = value.get_if<int64_t>()) return std::to_string(*number);
  if (const auto* number = value.get_if<double>()) return debug_float(*number);
  if (const auto* truth = value.get_if<bool>()) return *truth ? "true" : "false";
  if (const auto* time = value.get_if<storage::Timestamp>())
    return fmt::format("time({})", time->us);
  if (const auto* list = value.get_if<Value::List>()) {
    return fmt::format("[{}]", joined(*list, ", ", [](const Value& item) { return shown(item); }));
  }
  if (const auto* map = value.get_if<Value::Map>()) {
    return fmt::format("{{{}}}", joined(*map, ", ", [](const auto& entry) {
                         return fmt::format("{}: {}", entry.first, shown(entry.second));
                       }));
  }
  return "null";
}

}  // namespace

std::string shown(const RuntimeValue& value) {
  switch (value.kind()) {
    case RuntimeValue::Kind::kNull:
      return "null";
    case RuntimeValue::Kind::kUnbound:
      return "unbound";
    case RuntimeValue::Kind::kScalar:
      return shown(*value.scalar());
    case RuntimeValue::Kind::kNode:
      return fmt::format("({})", (*value.node())->record.name);
    case RuntimeValue::Kind::kEdge:
      return fmt::format("[{}]", (*value.edge())->record.name);
    case RuntimeValue::Kind::kList:
      return fmt::format("[{}]", joined(*value.list(), ", ",
                                        [](const RuntimeValue& item) { return shown(item); }));
    case RuntimeValue::Kind::kPath: {
      const std::vector<NodeRef> nodes = value.path()->nodes();
      const std::vector<EdgeRef> edges = value.path()->edges();
      std::string text = fmt::format("({})", nodes[0]->record.name);
      for (size_t i = 0; i < edges.size(); ++i) {
        text += fmt::format("-[{}]-({})", edges[i]->record.name, nodes[i + 1]->record.name);
      }
      return text;
    }
  }
  return {};
}

std::string shown(const Table& table) {
  std::string text = joined(table.columns, " | ", [](const std::string& name) { return name; });
  for (const Row& row : table.rows) {
    if (!text.empty()) text += '\n';
    text += joined(row, " | ", [](const RuntimeValue& value) { return shown(value); });
  }
  return text;
}

std::shared_ptr<const cypher::Plan> plan_of(std::string_view script) {
  return must(cypher::plan_script(must(cypher::parse_script(script))));
}

void GraphTest::put(const Uuid16& uuid, pb::NodeRecord node) {
  const Bytes tag = std::move(node.acl_tag);
  node.uuid = uuid.to_bytes();
  node.acl_tag = storage::AclTag::group_for(node.group_id).to_bytes();
  must(log_.apply({pb::Effect::put_node(node)}));
  if (tag.empty()) return;
  node.acl_tag = tag;
  put_node(uuid, std::move(node));
}

void GraphTest::put(const Uuid16& uuid, const Uuid16& src, uint16_t etype, const Uuid16& dst,
                    pb::EdgeRecord edge) {
  const pb::EdgeRecord ends = graph::edge_record(uuid, {src, etype, dst});
  edge.edge_uuid = ends.edge_uuid;
  edge.etype = ends.etype;
  edge.src = ends.src;
  edge.dst = ends.dst;
  edge.acl_tag = storage::AclTag::group_for(edge.group_id).to_bytes();
  must(log_.apply({pb::Effect::put_edge(edge)}));
}

ExecContext GraphTest::context(AclScope scope) const {
  return {*store, kShard, store->begin(), std::move(scope), params};
}

std::string GraphTest::run(std::string_view script, ExecContext context) const {
  const auto parsed = cypher::parse_script(script);
  if (!parsed) return parsed.error().message();
  const auto plan = cypher::plan_script(*parsed);
  if (!plan) return plan.error().message();
  std::string text;
  for (const cypher::LogicalPlan& statement : (*plan)->statements()) {
    const auto table = execute(statement, context);
    if (!table) return table.error().message();
    text = shown(*table);
  }
  return text;
}

}  // namespace kelbrant::exec
