// How the names of labels and edge types get their ids. To look them up use `ShardView::names`.
//
// Both draw new ids from one counter, and a record has room for 65,535. A shard keeps its names in
// one row of `s_meta`; the meta group has such a row, too.

#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <string_view>

#include "graph/builtins/names.h"
#include "graph/error.h"
#include "graph/types.h"
#include "wire/pb/records.h"

namespace kelbrant::graph {

// Callers' names never get the last ids, so that some are left for names that the node needs itself
// one day. Nor may other shards, with the edges that they mirror, take what this shard's own groups
// need.
inline constexpr uint32_t kMaxCallerId = 61'439;
inline constexpr uint32_t kMaxLandedId = 49'151;

struct Interned {
  uint32_t id = 0;
  bool newly_assigned = false;

  bool operator==(const Interned&) const = default;
};

// The id of a name; a new name is added with the next free one. Names are compared byte by byte.
Interned intern_label(pb::SchemaMap& names, std::string_view name);
Interned intern_etype(pb::SchemaMap& names, std::string_view name);

// Those of the names that have no id yet, with the next free ones.
pb::SchemaMap new_names(const pb::SchemaMap& known, std::span<const std::string_view> labels,
                        std::span<const std::string_view> etypes);

// Adds what a batch brings. Fails if that would give a name a second id, or an id a second name:
// stored records would change their meaning.
Result<> add_names(pb::SchemaMap& names, const pb::SchemaMap& added);

// How much of a shard's room for names this one takes, or these. It has some for `kMaxCallerId`
// short ones.
inline uint64_t room_of(std::string_view name) {
  constexpr uint64_t kShortName = 64;
  return 1 + name.size() / kShortName;
}
uint64_t room_of(const pb::SchemaMap& names);

// The names in their present form, whichever they were stored in.
pb::SchemaMap migrate_stored(pb::SchemaMap stored);

// Without the built-in ones, which are not stored.
Result<pb::SchemaMap> get_schema_map(const ShardView& at);

// For a store that was just opened, or has installed a snapshot.
Result<> load_names(const Store& store, uint32_t shard);

inline bool has_label(const pb::NodeRecord& node, uint32_t label) {
  return std::ranges::find(node.labels, label) != node.labels.end();
}

}  // namespace kelbrant::graph
