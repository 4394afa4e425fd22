#include "pack/install/materialize.h"

#include <algorithm>
#include <string_view>
#include <variant>

#include "base/text/hex.h"
#include "graph/attributes.h"
#include "graph/types.h"
#include "pack/format/identity.h"

namespace kelbrant::pack {
namespace {

using Code = PackFault::Code;

constexpr size_t kLocalIdSize = 16;

Checked<> check_id(ByteView id) {
  if (id.size() != kLocalIdSize) return refuse(Code::kMalformed);
  return {};
}

// The reader has bounded how deep values nest.
Checked<pb::PValue> materialize_value(pb::PackValue value) {
  using Kind = pb::PackValue::Kind;
  switch (value.kind.arm()) {
    case Kind::kNullValue:
      return pb::PValue::null_value(*value.kind.null_value());
    case Kind::kBoolValue:
      return pb::PValue::bool_value(*value.kind.bool_value());
    case Kind::kIntValue:
      return pb::PValue::int_value(*value.kind.int_value());
    case Kind::kFloatValue:
      return pb::PValue::float_value(*value.kind.float_value());
    case Kind::kStringValue:
      return pb::PValue::string_value(std::move(*value.kind.string_value()));
    case Kind::kTimestampUs:
      return pb::PValue::timestamp_us(*value.kind.timestamp_us());
    case Kind::kListValue: {
      pb::PList list;
      list.items.reserve(value.kind.list_value()->items.size());
      for (pb::PackValue& item : value.kind.list_value()->items) {
        list.items.push_back(TRY(materialize_value(std::move(item))));
      }
      return pb::PValue::list_value(std::move(list));
    }
    case Kind::kObjectValue: {
      pb::PMap map;
      map.entries.reserve(value.kind.object_value()->entries.size());
      for (pb::PackProperty& entry : value.kind.object_value()->entries) {
        if (!entry.value) return refuse(Code::kMalformed);
        map.entries.insert_or_assign(entry.key, TRY(materialize_value(std::move(*entry.value))));
      }
      return pb::PValue::map_value(std::move(map));
    }
    case Kind::kBytesValue:
      return refuse(Code::kUnsupportedVersion);
    case Kind::kNone:
      break;
  }
  return refuse(Code::kMalformed);
}

// Fails if the attribute exists: a pack's property must not pass for a stamp of the node.
Checked<> stamp(Attributes& attributes, std::string_view key, pb::PValue value) {
  if (!attributes.emplace(key, std::move(value)).second) return refuse(Code::kMalformed);
  return {};
}

Checked<> stamp_time(Attributes& attributes, std::string_view key, std::optional<int64_t> time) {
  if (!time) return {};
  return stamp(attributes, key, pb::PValue::timestamp_us(*time));
}

Checked<Attributes> materialize_properties(std::vector<pb::PackProperty>& properties) {
  Attributes attributes;
  attributes.reserve(properties.size() + 8);  // and what is stamped
  for (pb::PackProperty& property : properties) {
    if (!property.value) return refuse(Code::kMalformed);
    // Searches rank what is used together higher, and that is not for the pack's author to say.
    if (property.key == graph::kHebbianWeight || property.key == graph::kHebbianPotentiated) {
      continue;
    }
    TRY(stamp(attributes, property.key, TRY(materialize_value(std::move(*property.value)))));
  }
  return attributes;
}

}  // namespace

// --- Citations ---

const pb::PackCitationSummary* CitationIndex::find(ByteView local_id) const {
  const auto found = std::ranges::lower_bound(
      summaries_, local_id, {},
      [](const pb::PackCitationSummary& summary) { return ByteView(summary.local_id); });
  return found != summaries_.end() && found->local_id == local_id ? &*found : nullptr;
}

// --- Records ---

Materializer::Materializer(ByteView pack_cid, uint64_t pack_scope, const CitationIndex& citations,
                           const storage::SchemaRegistry& names)
    : pack_cid_(pack_cid),
      hex_cid_(to_hex(pack_cid)),
      group_id_(installed_group_id(pack_cid)),
      acl_tag_(storage::AclTag{storage::AclTag::Kind::kPackScope, pack_scope}.to_bytes()),
      citations_(citations),
      names_(names) {}

Checked<pb::Effect> Materializer::materialize(LogicalRecord record) const {
  if (auto* node = std::get_if<pb::PackNode>(&record)) return materialize_node(std::move(*node));
  return materialize_edge(std::move(std::get<pb::PackEdge>(record)));
}

Checked<pb::Effect> Materializer::materialize_node(pb::PackNode node) const {
  TRY(check_id(node.local_id));
  pb::NodeRecord stored;
  stored.attributes = TRY(materialize_properties(node.properties));
  TRY(stamp_common(stored.attributes, node));
  TRY(stamp_time(stored.attributes, "authored_tx_at_us", node.authored_tx_at_us));
  stored.uuid = as_view(installed_uuid(pack_cid_, node.local_id));
  for (const std::string& label : node.labels) stored.labels.push_back(names_.label_id(label));
  stored.name = std::move(node.name);
  stored.group_id = group_id_;
  stored.acl_tag = acl_tag_;
  stored.created_at_us = node.created_at_us;
  stored.summary = std::move(node.summary);
  return pb::Effect::put_node(std::move(stored));
}

Checked<pb::Effect> Materializer::materialize_edge(pb::PackEdge edge) const {
  TRY(check_id(edge.local_id));
  TRY(check_id(edge.source_local_id));
  TRY(check_id(edge.target_local_id));
  pb::EdgeRecord stored;
  stored.attributes = TRY(materialize_properties(edge.properties));
  TRY(stamp_common(stored.attributes, edge));
  TRY(stamp_time(stored.attributes, "authored_tx_start_us", edge.authored_tx_start_us));
  TRY(stamp_time(stored.attributes, "authored_tx_end_us", edge.authored_tx_end_us));
  stored.edge_uuid = as_view(installed_uuid(pack_cid_, edge.local_id));
  stored.etype = names_.etype_id(edge.edge_type);
  stored.src = as_view(installed_uuid(pack_cid_, edge.source_local_id));
  stored.dst = as_view(installed_uuid(pack_cid_, edge.target_local_id));
  stored.name = std::move(edge.name);
  stored.fact = std::move(edge.fact);
  stored.group_id = group_id_;
  stored.acl_tag = acl_tag_;
  stored.t_created_us = edge.created_at_us;
  stored.t_expired_us = edge.expired_at_us;
  stored.t_valid_us = edge.valid_at_us;
  stored.t_invalid_us = edge.invalid_at_us;
  return pb::Effect::put_edge(std::move(stored));
}

template <typename Record>
Checked<> Materializer::stamp_common(Attributes& attributes, Record& record) const {
  TRY(stamp(attributes, stamps::kPackCid, pb::PValue::string_value(hex_cid_)));
  TRY(stamp(attributes, stamps::kLocalId, pb::PValue::string_value(to_hex(record.local_id))));
  if (record.citation_ids.empty()) {
    // Remove the pack's own properties of these names: they would pass for checked citations.
    attributes.erase(stamps::kCitationIds);
    attributes.erase(stamps::kCitations);
  } else {
    pb::PList ids, summaries;
    for (const Bytes& id : record.citation_ids) {
      TRY(check_id(id));
      const pb::PackCitationSummary* summary = citations_.find(id);
      if (summary == nullptr) return refuse(Code::kDanglingReference);
      ids.items.push_back(pb::PValue::string_value(to_hex(id)));
      pb::PMap map;
      map.entries.emplace("local_id", ids.items.back());
      map.entries.emplace("locator", pb::PValue::string_value(summary->locator));
      map.entries.emplace("source_url", pb::PValue::string_value(summary->source_url));
      map.entries.emplace("title", pb::PValue::string_value(summary->title));
      summaries.items.push_back(pb::PValue::map_value(std::move(map)));
    }
    TRY(stamp(attributes, stamps::kCitationIds, pb::PValue::list_value(std::move(ids))));
    TRY(stamp(attributes, stamps::kCitations, pb::PValue::list_value(std::move(summaries))));
  }
  if (!record.original_source_class.empty()) {
    TRY(stamp(attributes, graph::kOriginClass,
              pb::PValue::string_value(std::move(record.original_source_class))));
  }
  if (!record.original_actor.empty()) {
    TRY(stamp(attributes, graph::kOriginActor,
              pb::PValue::string_value(std::move(record.original_actor))));
  }
  return {};
}

}  // namespace kelbrant::pack
