#include "exec/search/profile.h"

#include <algorithm>

namespace kelbrant::exec::search {
namespace {

using Name = std::string_view;
using Boost = std::pair<std::string_view, float>;

constexpr Name kStructural[] = {"HAS_MEMBER", "HAS_EPISODE", "NEXT_EPISODE", "IS_PART_OF",
                                "HAS_PLAN",   "SUBGOAL_OF",  "PURSUES"};
constexpr Name kFactual[] = {"RELATES_TO", "MENTIONS", "SAME_AS"};
constexpr Name kCausal[] = {"RELATES_TO", "HAS_PLAN", "SUBGOAL_OF", "BLOCKED_BY", "MOTIVATED_BY",
                            "ADDRESSES",  "USED_IN",  "SUPERSEDES", "PURSUES"};
constexpr Boost kFactualBoosts[] = {{"RELATES_TO", 1.2F}};
constexpr Boost kAssociativeBoosts[] = {
    {"SIMILAR_TO", 1.5F}, {"ASSOCIATED_WITH", 1.3F}, {"REFINES", 1.2F}};
constexpr Boost kCausalBoosts[] = {{"BLOCKED_BY", 1.3F}, {"MOTIVATED_BY", 1.2F}};

constexpr TraversalProfile kProfiles[] = {
    {.name = "default"},
    {.name = "structural", .include = kStructural},
    {.name = "factual", .include = kFactual, .boosts = kFactualBoosts},
    {.name = "associative", .boosts = kAssociativeBoosts},
    {.name = "causal", .include = kCausal, .boosts = kCausalBoosts},
};

std::unordered_set<uint32_t> ids_of(std::span<const Name> types,
                                    const storage::SchemaRegistry& names) {
  std::unordered_set<uint32_t> ids;
  for (const std::string_view type : types) ids.insert(names.etype_id(type));
  return ids;
}

}  // namespace

const TraversalProfile* resolve_profile(std::string_view name) {
  if (name.empty()) return &kProfiles[0];
  const auto* found = std::ranges::find(kProfiles, name, &TraversalProfile::name);
  return found == std::end(kProfiles) ? nullptr : found;
}

std::string profile_names() {
  std::string names;
  for (const TraversalProfile& profile : kProfiles) {
    if (!names.empty()) names += ", ";
    names += profile.name;
  }
  return names;
}

ResolvedProfile::ResolvedProfile(const TraversalProfile& profile,
                                 const storage::SchemaRegistry& names)
    : exclude_(ids_of(profile.exclude, names)) {
  if (!profile.include.empty()) include_ = ids_of(profile.include, names);
  for (const auto& [name, factor] : profile.boosts) boosts_[names.etype_id(name)] = factor;
}

std::optional<float> ResolvedProfile::boost(uint32_t etype) const {
  if ((include_ && !include_->contains(etype)) || exclude_.contains(etype)) return std::nullopt;
  const auto boost = boosts_.find(etype);
  return boost == boosts_.end() ? 1.0F : boost->second;
}

}  // namespace kelbrant::exec::search
