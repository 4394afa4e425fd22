// Traversal profiles: which edges the walks of a search follow, and how strongly.

#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "storage/schema_registry.h"

namespace kelbrant::exec::search {

struct TraversalProfile {
  std::string_view name;
  // Without any, every type is followed.
  std::span<const std::string_view> include = {};
  std::span<const std::string_view> exclude = {};
  std::span<const std::pair<std::string_view, float>> boosts = {};
};

// Null for an unknown name. The empty name is that of "default", which follows everything.
const TraversalProfile* resolve_profile(std::string_view name);

// The names of all, for an error message: "default, structural, ...".
std::string profile_names();

// A profile with the ids of its types.
class ResolvedProfile {
 public:
  ResolvedProfile(const TraversalProfile& profile, const storage::SchemaRegistry& names);

  // The factor of an edge's weight; nothing if the edge is not followed.
  std::optional<float> boost(uint32_t etype) const;

 private:
  std::optional<std::unordered_set<uint32_t>> include_;
  std::unordered_set<uint32_t> exclude_;
  std::unordered_map<uint32_t, float> boosts_;
};

}  // namespace kelbrant::exec::search
