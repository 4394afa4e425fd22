#include "graph/text/fields.h"

#include <algorithm>
#include <initializer_list>
#include <string_view>
#include <utility>

#include "graph/attributes.h"
#include "graph/builtins/names.h"
#include "storage/pvalue.h"

namespace kelbrant::graph::fields {
namespace {

// The first of these labels that a node carries decides.
constexpr std::pair<uint32_t, uint8_t> kFieldsByLabel[] = {
    {labels::kEpisodic, kEpisodeContent},
    {labels::kEntity, kNodeNameAndSummary},
    {labels::kCommunity, kCommunityName},
    {labels::kReview, kReviewContent},
};

void append_part(std::string& text, std::string_view part) {
  if (!text.empty() && !part.empty()) text += ' ';
  text += part;
}

std::string join_parts(std::initializer_list<std::string_view> parts) {
  std::string text;
  for (const std::string_view part : parts) append_part(text, part);
  return text;
}

std::string_view attribute_string(const pb::NodeRecord& node, std::string_view name) {
  const std::string* const text = text_at(node.attributes, name);
  return text ? *text : std::string_view();
}

// A list with any invalid item has no text at all.
std::string attribute_string_list(const pb::NodeRecord& node, std::string_view name) {
  const pb::PValue* value = node.attributes.get(name);
  if (!value || !value->kind.list_value() || !storage::from_pvalue(*value)) return {};
  std::string text;
  for (const pb::PValue& item : value->kind.list_value()->items) {
    if (const std::string* part = item.kind.string_value()) append_part(text, *part);
  }
  return text;
}

std::string text_of(const pb::NodeRecord& node, uint8_t field) {
  switch (field) {
    case kEpisodeContent:
      return join_parts({attribute_string(node, kContent), attribute_string(node, kSourceKind),
                         attribute_string(node, kSourceDescription)});
    case kNodeNameAndSummary:
      return join_parts({node.name, node.summary, attribute_string_list(node, kAliases)});
    case kReviewContent:
      return join_parts(
          {node.name, attribute_string(node, kContent), attribute_string(node, kPerspective)});
    default:
      return node.name;
  }
}

}  // namespace

std::optional<uint8_t> field_of(ElementRef element) {
  if (const auto* edge = std::get_if<const pb::EdgeRecord*>(&element)) {
    if ((*edge)->etype == etypes::kRelatesTo) return kEdgeNameAndFact;
  } else if (const auto* node = std::get_if<const pb::NodeRecord*>(&element)) {
    for (const auto& [label, field] : kFieldsByLabel) {
      if (std::ranges::count((*node)->labels, label) > 0) return field;
    }
  }
  return std::nullopt;
}

std::optional<Document> extract(ElementRef element) {
  const std::optional<uint8_t> field = field_of(element);
  if (!field) return std::nullopt;
  if (const auto* edge = std::get_if<const pb::EdgeRecord*>(&element)) {
    return Document{*field, join_parts({(*edge)->name, (*edge)->fact})};
  }
  return Document{*field, text_of(*std::get<const pb::NodeRecord*>(element), *field)};
}

}  // namespace kelbrant::graph::fields
