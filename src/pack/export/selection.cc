#include "pack/export/selection.h"

#include <algorithm>
#include <utility>

#include <fmt/format.h>

#include "base/text/text.h"
#include "wire/codec.h"

namespace kelbrant::pack {
namespace {

using storage::Uuid16;

constexpr size_t kMaxIncludes = 10'000;
constexpr size_t kMaxEvidence = 1'000;
constexpr size_t kMaxFilters = 32;
constexpr size_t kMaxFilterValues = 128;
constexpr size_t kMaxFilterBytes = 1 << 20;
constexpr int kMaxFilterDepth = 64;
constexpr size_t kMaxEdgeTypes = 128;
constexpr size_t kMaxEdgeTypeSize = 256;
constexpr size_t kMaxTopicSize = 4'096;

kelbrant::Result<> require(bool condition, std::string_view text) {
  if (!condition) return refused(std::string(text));
  return {};
}

template <typename List>
bool has_twice(const List& sorted) {
  return std::ranges::adjacent_find(sorted) != sorted.end();
}

kelbrant::Result<Categories> read_categories(const std::vector<pb::PackContentCategory>& list) {
  Categories categories;
  for (const pb::PackContentCategory category : list) {
    TRY(require(category != pb::PackContentCategory::kUnspecified,
                "content category must not be unspecified"));
    TRY(require(wire::is_known(category), "unknown content category"));
    TRY(require(!categories.has(category), "content_categories must not contain duplicates"));
    categories.add(category);
  }
  TRY(require(!categories.empty(), "at least one content category is required"));
  return categories;
}

kelbrant::Result<std::vector<Uuid16>> read_ids(std::string_view field,
                                               const std::vector<Bytes>& list) {
  std::vector<Uuid16> ids;
  for (const Bytes& bytes : list) {
    const auto id = Uuid16::from_bytes(bytes);
    TRY(require(id.has_value(), fmt::format("{} entries must be 16 bytes", field)));
    ids.push_back(*id);
  }
  std::ranges::sort(ids);
  return ids;
}

kelbrant::Result<> check_value(const pb::PackValue& value, int depth) {
  TRY(require(depth <= kMaxFilterDepth, "filter value nesting exceeds 64"));
  TRY(require(value.kind.arm() != pb::PackValue::Kind::kNone, "filter value has no kind"));
  if (const auto* list = value.kind.list_value()) {
    for (const pb::PackValue& item : list->items) TRY(check_value(item, depth + 1));
  } else if (const auto* object = value.kind.object_value()) {
    for (const pb::PackProperty& entry : object->entries) {
      TRY(require(entry.value.has_value(), "filter object property is missing a value"));
      TRY(check_value(*entry.value, depth + 1));
    }
  }
  return {};
}

kelbrant::Result<> check_filters(const std::vector<pb::PackExportFilter>& sorted) {
  constexpr auto kPath = &pb::PackExportFilter::field_path;
  TRY(require(std::ranges::adjacent_find(sorted, {}, kPath) == sorted.end() &&
                  (sorted.empty() || !sorted.front().field_path.empty()),
              "filters require unique nonempty field_path values"));
  size_t bytes = 0;
  for (const pb::PackExportFilter& filter : sorted) {
    TRY(require(!filter.values.empty() && filter.values.size() <= kMaxFilterValues,
                "filters require 1..=128 values"));
    bytes += wire::encoded_size(filter);
    TRY(require(bytes <= kMaxFilterBytes, "encoded filter values exceed 1 MiB"));
    for (const pb::PackValue& value : filter.values) TRY(check_value(value, 1));
  }
  return {};
}

}  // namespace

kelbrant::Result<PackSelection> PackSelection::from_request(pb::ExportPackRequest request) {
  TRY(require(request.closure_depth <= kMaxClosureDepth, "closure_depth exceeds V1 limit"));
  TRY(require(request.include_uuids.size() <= kMaxIncludes &&
                  request.evidence_ids.size() <= kMaxEvidence &&
                  request.filters.size() <= kMaxFilters &&
                  request.allowed_edge_types.size() <= kMaxEdgeTypes,
              "export selection exceeds item limits"));
  TRY(require(request.topic_query.size() <= kMaxTopicSize, "topic_query exceeds 4096 bytes"));

  PackSelection selection;
  selection.categories = TRY(read_categories(request.content_categories));
  selection.include = TRY(read_ids("include_uuids", request.include_uuids));
  selection.evidence = TRY(read_ids("evidence_ids", request.evidence_ids));
  TRY(require(!has_twice(selection.include), "include_uuids must not contain duplicates"));
  TRY(require(!has_twice(selection.evidence), "evidence_ids must not contain duplicates"));

  selection.edge_types = std::move(request.allowed_edge_types);
  for (const std::string& name : selection.edge_types) {
    TRY(require(!trim_white_space(name).empty() && name.size() <= kMaxEdgeTypeSize,
                "allowed_edge_types entries must be nonempty"));
  }
  std::ranges::sort(selection.edge_types);
  TRY(require(!has_twice(selection.edge_types), "allowed_edge_types must not contain duplicates"));

  selection.filters = std::move(request.filters);
  std::ranges::sort(selection.filters, {}, &pb::PackExportFilter::field_path);
  TRY(check_filters(selection.filters));

  selection.topic = std::move(request.topic_query);
  selection.closure_depth = request.closure_depth;
  if (request.max_bytes > 0) {
    selection.max_output_bytes = std::min(request.max_bytes, kMaxOutputBytes);
  }
  return selection;
}

}  // namespace kelbrant::pack
