// From a node to its neighbours, by its adjacency rows: `g_out` lists the edges that leave a node,
// and `g_in` those that reach it.

#pragma once

#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

#include "base/function_ref.h"
#include "graph/error.h"
#include "graph/types.h"
#include "storage/scan.h"

namespace kelbrant::graph {

// The family that lists edges with this end of them.
constexpr Cf adjacency_family(storage::Role role) {
  return role == storage::Role::kSource ? Cf::kGOut : Cf::kGIn;
}

// Whether a shard may list an edge at these ends of it. A target that lives on another shard is
// listed here only if it has a record here, too.
constexpr bool may_list(storage::RoleSet roles, bool target_is_remote) {
  return holds(roles, target_is_remote ? storage::Role::kSource : storage::Role::kTarget);
}

// What is wrong with an edge that has no manifest among its incidence rows.
inline constexpr std::string_view kNoManifest =
    "edge incidence index is missing; deterministic backfill required";

// Whether the edge is the shard's own, and not a copy that another has sent it.
Result<bool> owns_edge(const ShardView& at, const Uuid16& edge);

struct Neighbor {
  Uuid16 other;
  Uuid16 edge;
  uint16_t etype = 0;

  bool operator==(const Neighbor&) const = default;
};

// A node may have very many edges. So whoever asks for them is told again and again how many more
// bytes they are about to take, and can end the expansion with an error.
using GoOn = FunctionRef<Result<>(uint64_t more_bytes)>;
inline constexpr auto kGoOn = [](uint64_t) { return Result<>(); };

// The edges that leave or reach the node, of one type or of all, whatever their tags and times.
// They are ordered by type, then by the other node, then by edge. Only those count whose records
// and incidence rows agree; an edge without a manifest, or with a row that cannot be read, is an
// error. An edge to another shard reaches a node only if that has a record here, too.
Result<std::vector<Neighbor>> expand_out(const ShardView& at, const Uuid16& node,
                                         std::optional<uint16_t> etype = {}, GoOn go_on = kGoOn);
Result<std::vector<Neighbor>> expand_in(const ShardView& at, const Uuid16& node,
                                        std::optional<uint16_t> etype = {}, GoOn go_on = kGoOn);

// Only the edges between `node` and `other`. The node's other edges are not read.
Result<std::vector<Neighbor>> expand_out_to(const ShardView& at, const Uuid16& node,
                                            const Uuid16& other, std::optional<uint16_t> etype = {},
                                            GoOn go_on = kGoOn);
Result<std::vector<Neighbor>> expand_in_from(const ShardView& at, const Uuid16& node,
                                             const Uuid16& other,
                                             std::optional<uint16_t> etype = {},
                                             GoOn go_on = kGoOn);

// Shows the edges of one type that have the node at this end, one by one. What comes after the one
// at which `visit` stops is not read. Given `other`, only those that join the two.
Result<> visit_edges(const ShardView& at, const Uuid16& node, storage::Role role, uint16_t etype,
                     const Uuid16* other,
                     FunctionRef<Result<storage::Walk>(const Neighbor& neighbor)> visit);

}  // namespace kelbrant::graph
