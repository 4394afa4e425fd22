#include "dream/operations/records.h"

#include <algorithm>
#include <span>
#include <utility>
#include <vector>

#include <fmt/core.h>

#include "base/hash/blake3.h"
#include "graph/builtins/names.h"
#include "graph/records.h"
#include "wire/codec.h"

namespace kelbrant::dream {
namespace {

const Bytes& uuid_of(const pb::NodeRecord& node) { return node.uuid; }
const Bytes& uuid_of(const pb::EdgeRecord& edge) { return edge.edge_uuid; }

template <typename Record>
Result<> each(const DreamStep& step, std::string_view operation, storage::ElementKind kind,
              FunctionRef<Result<>(const Uuid16& uuid, const Record& record)> visit) {
  const graph::Store& store = step.engine->store();
  const Bytes tag = graph::AclTag::group_for(step.group_id).to_bytes();
  const auto look_at = [&](const Uuid16& uuid, ByteView row) -> Result<> {
    const auto record = wire::decode<Record>(row);
    if (!record) {
      return fail(
          malformed_job(fmt::format("{}: undecodable {} record", operation,
                                    kind == storage::ElementKind::kNode ? "node" : "edge")));
    }
    if (record->acl_tag != tag) return {};
    if (uuid_of(*record) != uuid.view()) {
      return fail(malformed_job(fmt::format("{}: element uuid is not 16 bytes", operation)));
    }
    return visit(uuid, *record);
  };
  rivize::Txn txn = store.begin();
  Result<> outcome;
  TRY(graph::scan_group({txn, store, step.engine->shard()},
                        {.group_id = step.group_id, .kind = kind},
                        [&](const Uuid16& uuid, ByteView row) -> Result<storage::Walk> {
                          outcome = look_at(uuid, row);
                          return outcome ? storage::Walk::kContinue : storage::Walk::kStop;
                        }));
  return outcome;
}

}  // namespace

Result<> each_node(const DreamStep& step, std::string_view operation,
                   FunctionRef<Result<>(const Uuid16& uuid, const pb::NodeRecord& node)> visit) {
  return each<pb::NodeRecord>(step, operation, storage::ElementKind::kNode, visit);
}

Result<> each_edge(const DreamStep& step, std::string_view operation,
                   FunctionRef<Result<>(const Uuid16& uuid, const pb::EdgeRecord& edge)> visit) {
  return each<pb::EdgeRecord>(step, operation, storage::ElementKind::kEdge, visit);
}

std::string text_of(const pb::NodeRecord& node) {
  return node.summary.empty() ? node.name : node.name + " " + node.summary;
}

pb::PValue text_list(const std::set<std::string>& texts) {
  pb::PList list;
  for (const std::string& text : texts) list.items.push_back(pb::PValue::string_value(text));
  return pb::PValue::list_value(std::move(list));
}

void set_actor(Attributes& attributes, std::string_view operation) {
  attributes.insert_or_assign(fmt::format("{}_origin_actor_id", operation),
                              pb::PValue::string_value(fmt::format("dream:{}", operation)));
}

void set_synthetic(Attributes& attributes, std::string_view name) {
  attributes.insert_or_assign(
      name, pb::PValue::int_value(std::to_underlying(pb::SourceClass::kSynthetic)));
}

Uuid16 derived_uuid(std::initializer_list<ByteView> parts) {
  Blake3 hash;
  for (const ByteView part : parts) hash.update(part);
  return Uuid16::from_digest(hash.finalize());
}

Result<> put_supersedes(exec::GraphChanges& graph, std::string_view operation, const Uuid16& uuid,
                        const Uuid16& source, const Uuid16& target) {
  if (TRY(graph.edge(uuid))) return {};
  pb::EdgeRecord edge =
      graph.new_edge(uuid, graph.etype_id(graph::etypes::kSupersedes), source, target);
  edge.name = graph::etypes::kSupersedes;
  set_synthetic(edge.attributes);
  set_actor(edge.attributes, operation);
  TRY(graph.put(std::move(edge)));
  return {};
}

}  // namespace kelbrant::dream
