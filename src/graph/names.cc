#include "graph/names.h"

#include <algorithm>
#include <limits>
#include <span>

#include "base/hash/hash.h"

namespace kelbrant::graph {
namespace {

constexpr uint16_t kFirstHashedId = 256;

const BuiltinName* find(std::span<const BuiltinName> builtin, std::string_view name) {
  const auto found = std::ranges::find(builtin, name, &BuiltinName::name);
  return found == builtin.end() ? nullptr : &*found;
}

std::string_view name_of(std::span<const BuiltinName> builtin, uint32_t id) {
  const auto found = std::ranges::find(builtin, id, &BuiltinName::id);
  return found == builtin.end() ? std::string_view() : found->name;
}

uint16_t hashed_id(std::string_view name) {
  constexpr uint64_t kIds = std::numeric_limits<uint16_t>::max() - kFirstHashedId + 1;
  return kFirstHashedId + fnv1a64(name) % kIds;
}

}  // namespace

uint16_t label_id(std::string_view name) {
  const BuiltinName* const builtin = find(kBuiltinLabels, name);
  return builtin ? builtin->id : hashed_id(name);
}

uint16_t etype_id(std::string_view name) {
  const BuiltinName* const builtin = find(kBuiltinEtypes, name);
  return builtin ? builtin->id : hashed_id(name);
}

bool has_label(const pb::NodeRecord& node, std::string_view name) {
  const BuiltinName* const builtin = find(kBuiltinLabels, name);
  return builtin ? has_label(node, builtin->id)
                 : std::ranges::find(node.label_names, name) != node.label_names.end();
}

bool has_label(const pb::NodeRecord& node, uint16_t builtin) {
  return std::ranges::find(node.labels, builtin) != node.labels.end();
}

bool has_etype(const pb::EdgeRecord& edge, std::string_view name) {
  const BuiltinName* const builtin = find(kBuiltinEtypes, name);
  return builtin ? edge.etype == builtin->id
                 : edge.etype == hashed_id(name) && edge.etype_name == name;
}

void add_label(pb::NodeRecord& node, std::string_view name) {
  node.labels.push_back(label_id(name));
  if (!find(kBuiltinLabels, name)) node.label_names.emplace_back(name);
}

void set_etype(pb::EdgeRecord& edge, std::string_view name) {
  edge.etype = etype_id(name);
  edge.etype_name = find(kBuiltinEtypes, name) ? std::string_view() : name;
}

std::vector<std::string_view> label_names(const pb::NodeRecord& node) {
  std::vector<std::string_view> names;
  auto own = node.label_names.begin();
  for (const uint32_t label : node.labels) {
    const std::string_view builtin = name_of(kBuiltinLabels, label);
    if (!builtin.empty()) {
      names.push_back(builtin);
    } else if (own != node.label_names.end()) {
      names.push_back(*own++);
    }
  }
  return names;
}

std::string_view etype_name(const pb::EdgeRecord& edge) {
  const std::string_view builtin = name_of(kBuiltinEtypes, edge.etype);
  return builtin.empty() ? std::string_view(edge.etype_name) : builtin;
}

}  // namespace kelbrant::graph
