#include "pack/export/projection.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <optional>
#include <string>
#include <utility>

#include <fmt/format.h>

#include "base/hash/blake3.h"
#include "base/text/hex.h"
#include "base/text/normal_form.h"
#include "base/text/text.h"
#include "graph/attributes.h"
#include "pack/format/limits.h"
#include "storage/uuid.h"
#include "wire/codec.h"

namespace kelbrant::pack {
namespace {

constexpr uint64_t kMaxValueDepth = 64;
constexpr std::string_view kLicense = "citation.spdx_license";

// Whether an attribute is exported as a property. Others have their own field in packs, no meaning
// elsewhere, tell how the memory is used, or are stamps of an install, which would pass for the new
// pack's.
bool is_portable(std::string_view key) {
  if (std::ranges::count(graph::kOwnNotes, key) > 0) return false;
  for (const std::string_view own :
       {"acl_tag", "group_id", "dst_shard", "routing_epoch", "subject_uuid"}) {
    if (key == own) return false;
  }
  for (const std::string_view prefix :
       {"radizezur.", "citation.", "evidence.", "origin_", "authored_tx_"}) {
    if (key.starts_with(prefix)) return false;
  }
  return !key.contains("embedding");
}

std::string in_nfc(std::string text) { return is_nfc(text) ? std::move(text) : to_nfc(text); }

// Sorts the items, and keeps only the first of equal ones.
template <typename T, typename Key = std::identity>
void make_set(std::vector<T>& items, Key key = {}) {
  if (std::ranges::adjacent_find(items, std::greater_equal(), key) == items.end()) return;
  std::ranges::stable_sort(items, {}, key);
  const auto repeated = std::ranges::unique(items, {}, key);
  items.erase(repeated.begin(), repeated.end());
}

// False if no pack can hold the value.
bool make_portable(pb::PackValue& value) {
  using Kind = pb::PackValue::Kind;
  switch (value.kind.arm()) {
    case Kind::kNullValue:
      *value.kind.null_value() = true;  // false means null as well
      return true;
    case Kind::kFloatValue:
      return std::isfinite(*value.kind.float_value());
    case Kind::kStringValue:
      *value.kind.string_value() = in_nfc(std::move(*value.kind.string_value()));
      return true;
    case Kind::kListValue:
      return std::ranges::all_of(value.kind.list_value()->items, make_portable);
    case Kind::kObjectValue: {
      auto& entries = value.kind.object_value()->entries;
      for (pb::PackProperty& entry : entries) {
        entry.key = in_nfc(std::move(entry.key));
        if (!make_portable(*entry.value)) return false;
      }
      make_set(entries, &pb::PackProperty::key);
      return true;
    }
    default:
      return true;
  }
}

std::vector<pb::PackProperty> project_properties(const Attributes& attributes) {
  std::vector<pb::PackProperty> properties;
  for (const auto& [key, value] : attributes) {
    if (!is_portable(key)) continue;
    auto projected = project_value(value);
    if (!projected || !make_portable(*projected)) continue;
    pb::PackProperty property{.key = in_nfc(key), .value = std::move(*projected)};
    if (wire::check(property).deepest_level > kMaxPropertyLevel) continue;
    properties.push_back(std::move(property));
  }
  make_set(properties, &pb::PackProperty::key);
  return properties;
}

std::optional<int64_t> integer(const Attributes& attributes, std::string_view key) {
  const pb::PValue* value = attributes.get(key);
  if (!value) return std::nullopt;
  if (const auto* number = value->kind.int_value()) return *number;
  if (const auto* time = value->kind.timestamp_us()) return *time;
  return std::nullopt;
}

// Empty for what is missing or no text.
std::string text(const Attributes& attributes, std::string_view key) {
  const std::string* held = text_at(attributes, key);
  return held ? in_nfc(*held) : std::string();
}

std::string source_class(const Attributes& attributes) {
  const auto number = integer(attributes, graph::kOriginClass);
  return number ? std::to_string(*number) : text(attributes, graph::kOriginClass);
}

std::string actor(const Attributes& attributes) { return text(attributes, graph::kOriginActor); }

// For attributes that authors set for citations: a value that is no text is an error.
kelbrant::Result<std::optional<std::string>> strict_text(const Attributes& attributes,
                                                         std::string_view key) {
  if (!attributes.contains(key)) return std::nullopt;
  const std::string* held = text_at(attributes, key);
  if (!held) return invalid_stored(key);
  return in_nfc(*held);
}

kelbrant::Result<std::string> text_or_empty(const Attributes& attributes, std::string_view key) {
  return TRY(strict_text(attributes, key)).value_or("");
}

// Nothing for an empty text.
kelbrant::Result<std::optional<std::string>> optional_text(const Attributes& attributes,
                                                           std::string_view key) {
  std::optional<std::string> held = TRY(strict_text(attributes, key));
  if (held && held->empty()) held.reset();
  return held;
}

kelbrant::Result<uint32_t> line_number(const Attributes& attributes, std::string_view key) {
  if (!attributes.contains(key)) return 0;
  const auto line = integer(attributes, key);
  if (!line || !std::in_range<uint32_t>(*line)) return invalid_stored(key);
  return static_cast<uint32_t>(*line);
}

bool is_blank(std::string_view text) { return trim_white_space(text).empty(); }

// All zeros unless the author has set one. A hash of the private text would confirm a guess of it.
kelbrant::Result<Bytes> source_digest(const Attributes& attributes) {
  constexpr std::string_view kKey = "citation.source_digest";
  if (!attributes.contains(kKey)) return Bytes(sizeof(Blake3Digest), '\0');
  auto digest = from_hex(text(attributes, kKey));
  if (!digest || digest->size() != sizeof(Blake3Digest)) return invalid_stored(kKey);
  return std::move(*digest);
}

}  // namespace

kelbrant::Result<Bytes> local_id(ByteView uuid, const Attributes& attributes) {
  if (!attributes.contains(stamps::kLocalId)) return Bytes(uuid);
  auto id = from_hex(text(attributes, stamps::kLocalId));
  if (!id || id->size() != storage::Uuid16::kSize) return invalid_stored(stamps::kLocalId);
  return std::move(*id);
}

kelbrant::Result<pb::PackValue> project_value(const pb::PValue& value, uint64_t depth) {
  if (depth > kMaxValueDepth) {
    return limit_exceeded("stored_value_depth", depth, kMaxValueDepth);
  }
  using Kind = pb::PValue::Kind;
  switch (value.kind.arm()) {
    case Kind::kNullValue:
      return pb::PackValue::null_value(*value.kind.null_value());
    case Kind::kBoolValue:
      return pb::PackValue::bool_value(*value.kind.bool_value());
    case Kind::kIntValue:
      return pb::PackValue::int_value(*value.kind.int_value());
    case Kind::kFloatValue:
      return pb::PackValue::float_value(*value.kind.float_value());
    case Kind::kStringValue:
      return pb::PackValue::string_value(*value.kind.string_value());
    case Kind::kTimestampUs:
      return pb::PackValue::timestamp_us(*value.kind.timestamp_us());
    case Kind::kListValue: {
      pb::PackValueList list;
      for (const pb::PValue& item : value.kind.list_value()->items) {
        list.items.push_back(TRY(project_value(item, depth + 1)));
      }
      return pb::PackValue::list_value(std::move(list));
    }
    case Kind::kMapValue: {
      pb::PackValueObject object;
      for (const auto& [key, item] : value.kind.map_value()->entries) {
        pb::PackValue projected = TRY(project_value(item, depth + 1));
        object.entries.push_back({.key = key, .value = std::move(projected)});
      }
      return pb::PackValue::object_value(std::move(object));
    }
    default:
      return invalid_stored("property.value");
  }
}

kelbrant::Result<pb::PackNode> project_node(pb::NodeRecord node, Bytes id,
                                            const storage::SchemaRegistry& names) {
  pb::PackNode projected{.local_id = std::move(id)};
  for (const uint32_t label : node.labels) {
    projected.labels.push_back(in_nfc(std::string(*names.label_name(label))));
  }
  make_set(projected.labels);
  projected.name = in_nfc(std::move(node.name));
  projected.summary = in_nfc(std::move(node.summary));
  projected.properties = project_properties(node.attributes);
  projected.created_at_us = node.created_at_us;
  projected.original_source_class = source_class(node.attributes);
  projected.original_actor = actor(node.attributes);
  projected.authored_tx_at_us = integer(node.attributes, "authored_tx_at_us");
  return projected;
}

kelbrant::Result<pb::PackEdge> project_edge(pb::EdgeRecord edge, EdgeIds ids,
                                            const storage::SchemaRegistry& names) {
  pb::PackEdge projected{.local_id = std::move(ids.edge),
                         .source_local_id = std::move(ids.source),
                         .target_local_id = std::move(ids.target)};
  projected.edge_type = in_nfc(std::string(*names.etype_name(edge.etype)));
  projected.name = in_nfc(std::move(edge.name));
  projected.fact = in_nfc(std::move(edge.fact));
  projected.properties = project_properties(edge.attributes);
  projected.created_at_us = edge.t_created_us;
  projected.expired_at_us = edge.t_expired_us;
  projected.valid_at_us = edge.t_valid_us;
  projected.invalid_at_us = edge.t_invalid_us;
  projected.citation_ids = std::move(ids.citations);
  projected.original_source_class = source_class(edge.attributes);
  projected.original_actor = actor(edge.attributes);
  projected.authored_tx_start_us = integer(edge.attributes, "authored_tx_start_us");
  projected.authored_tx_end_us = integer(edge.attributes, "authored_tx_end_us");
  return projected;
}

uint32_t citation_size(const Attributes& attributes) {
  const auto is_about_it = [](const auto& each) { return each.first.starts_with("citation."); };
  if (std::ranges::none_of(attributes, is_about_it)) return 0;
  return wire::encoded_size(
      pb::PackCitationSummary{.local_id = Bytes(storage::Uuid16::kSize, '\0'),
                              .source_url = text(attributes, "citation.source_url"),
                              .title = text(attributes, "citation.title"),
                              .locator = text(attributes, "citation.locator")});
}

kelbrant::Result<pb::PackCitation> project_citation(const pb::NodeRecord& node, Bytes id) {
  constexpr std::string_view kInherited = "citation.license_inherited";
  const Attributes& attributes = node.attributes;
  pb::PackCitation citation{.local_id = std::move(id)};
  citation.source_digest = TRY(source_digest(attributes));
  citation.start_line = TRY(line_number(attributes, "citation.start_line"));
  citation.end_line = TRY(line_number(attributes, "citation.end_line"));
  if ((citation.start_line == 0) != (citation.end_line == 0) ||
      citation.end_line < citation.start_line) {
    return invalid_stored("citation.line_range");
  }
  citation.spdx_license = TRY(text_or_empty(attributes, kLicense));
  if (is_blank(citation.spdx_license)) {
    citation.spdx_license.clear();
    citation.license_inherited = true;
  } else if (const pb::PValue* inherited = attributes.get(kInherited)) {
    if (!inherited->kind.bool_value()) return invalid_stored(kInherited);
    citation.license_inherited = *inherited->kind.bool_value();
  }
  citation.source_url = TRY(text_or_empty(attributes, "citation.source_url"));
  citation.title = TRY(text_or_empty(attributes, "citation.title"));
  citation.locator = TRY(text_or_empty(attributes, "citation.locator"));
  citation.excerpt = TRY(text_or_empty(attributes, "citation.excerpt"));
  citation.repository_revision = TRY(optional_text(attributes, "citation.repository_revision"));
  citation.path = TRY(optional_text(attributes, "citation.path"));
  citation.media_type = TRY(text_or_empty(attributes, "citation.media_type"));
  citation.source_author = TRY(text_or_empty(attributes, "citation.source_author"));
  return citation;
}

kelbrant::Result<pb::PackEvidence> project_evidence(const pb::NodeRecord& node, Bytes id) {
  pb::PackEvidence evidence{.local_id = id, .citation_local_id = std::move(id)};
  evidence.spdx_license = TRY(text_or_empty(node.attributes, kLicense));
  if (is_blank(evidence.spdx_license)) {
    return refused(fmt::format("evidence {} has no explicit SPDX license", byte_list(node.uuid)));
  }
  const std::string* const content = text_at(node.attributes, "evidence.content");
  if (!content || content->empty()) return invalid_stored("evidence.content");
  evidence.content = *content;  // in its own bytes
  evidence.digest = as_view(blake3(evidence.content));
  evidence.media_type = TRY(text_or_empty(node.attributes, "citation.media_type"));
  return evidence;
}

}  // namespace kelbrant::pack
