#include "dream/operations/records.h"

#include <algorithm>
#include <span>
#include <utility>
#include <vector>

#include <fmt/core.h>

#include "base/hash/blake3.h"
#include "storage/scan.h"
#include "wire/codec.h"
#include "wire/pb/projections.h"

namespace kelbrant::dream {
namespace {

const Bytes& uuid_of(const pb::NodeRecord& node) { return node.uuid; }
const Bytes& uuid_of(const pb::EdgeRecord& edge) { return edge.edge_uuid; }

template <typename Record, typename Access>
Result<> each(const DreamStep& step, std::string_view operation, graph::Cf family,
              std::string_view kind,
              FunctionRef<Result<>(const Uuid16& uuid, const Record& record)> visit) {
  const graph::Store& store = step.engine->store();
  const uint32_t shard = step.engine->shard();
  const Bytes tag = graph::AclTag::group_for(step.group_id).to_bytes();
  const auto undecodable = [&] {
    return fail(
        DreamError::malformed_uuid(fmt::format("{}: undecodable {} record", operation, kind)));
  };
  GroupElements::Lists waiting;
  const auto look_at = [&](const Uuid16& uuid, ByteView row) -> Result<> {
    // Most records of a shard belong to other groups. Of those, only the group and tag are decoded.
    const auto access = wire::decode<Access>(row);
    if (!access) return undecodable();
    if (const auto list = waiting.find(access->group_id); list != waiting.end()) {
      list->second.push_back(uuid);
    }
    if (access->group_id != step.group_id || access->acl_tag != tag) return {};
    const auto record = wire::decode<Record>(row);
    if (!record) return undecodable();
    if (uuid_of(*record) != uuid.view()) {
      return fail(
          DreamError::malformed_uuid(fmt::format("{}: element uuid is not 16 bytes", operation)));
    }
    return visit(uuid, *record);
  };

  rivize::Txn txn = store.begin();
  if (step.elements) {
    if (const std::vector<Uuid16>* known = step.elements->find(family, step.group_id)) {
      for (std::span<const Uuid16> rest = *known; !rest.empty();) {
        const auto next = rest.first(std::min(rest.size(), rivize::Txn::kPrefetchedKeys));
        std::vector<graph::Key> keys;
        for (const Uuid16& uuid : next) keys.push_back(graph::keys::uuid_key(shard, uuid));
        txn.prefetch(store[family], std::vector<ByteView>(keys.begin(), keys.end()));
        for (size_t i = 0; i < next.size(); ++i) {
          const auto row = TRY(txn.find(store[family], keys[i]));
          if (row) TRY(look_at(next[i], *row));
        }
        rest = rest.subspan(next.size());
      }
      return {};
    }
    waiting = step.elements->begin_pass();
  }
  TRY(storage::scan_prefix(txn, store[family], graph::keys::shard_prefix(shard),
                           [&](ByteView key, ByteView row) -> Result<> {
                             const std::optional<Uuid16> uuid = graph::keys::uuid_from_key(key);
                             return uuid ? look_at(*uuid, row) : Result<>();
                           }));
  if (step.elements) step.elements->end_pass(family, std::move(waiting));
  return {};
}

}  // namespace

Result<> each_node(const DreamStep& step, std::string_view operation,
                   FunctionRef<Result<>(const Uuid16& uuid, const pb::NodeRecord& node)> visit) {
  return each<pb::NodeRecord, pb::NodeAccessProjection>(step, operation, graph::Cf::kGNode, "node",
                                                        visit);
}

Result<> each_edge(const DreamStep& step, std::string_view operation,
                   FunctionRef<Result<>(const Uuid16& uuid, const pb::EdgeRecord& edge)> visit) {
  return each<pb::EdgeRecord, pb::EdgeAccessProjection>(step, operation, graph::Cf::kGEdge, "edge",
                                                        visit);
}

bool is_true(const Attributes& attributes, std::string_view name) {
  const pb::PValue* value = attributes.get(name);
  const bool* flag = value ? value->kind.bool_value() : nullptr;
  return flag && *flag;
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

graph::Result<> put_supersedes(enrich::GraphChanges& graph, std::string_view operation,
                               const Uuid16& uuid, const Uuid16& source, const Uuid16& target) {
  if (TRY(graph.edge(uuid))) return {};
  constexpr std::string_view kSupersedes = "SUPERSEDES";
  pb::EdgeRecord edge = graph.new_edge(uuid, TRY(graph.etype(kSupersedes)), source, target);
  edge.name = kSupersedes;
  set_synthetic(edge.attributes);
  set_actor(edge.attributes, operation);
  TRY(graph.put(std::move(edge)));
  return {};
}

}  // namespace kelbrant::dream
