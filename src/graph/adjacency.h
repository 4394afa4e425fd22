// From a node to its neighbours. An adjacency row (`g_out`, `g_in`) only says where to look: it
// counts if the edge's record and all its incidence rows agree with it, so a stale row is never
// taken for an edge. If one of those rows cannot be read, the expansion fails.

#pragma once

#include <cstdint>
#include <optional>
#include <stop_token>
#include <vector>

#include "graph/error.h"
#include "graph/types.h"

namespace kelbrant::graph {

struct Neighbor {
  Uuid16 other;
  Uuid16 edge;
  uint16_t etype = 0;

  bool operator==(const Neighbor&) const = default;
};

// The edges that leave or reach the node, of one type or of all, whatever their tags and times.
// They are ordered by type, then by the other node, then by edge. This shard holds only the
// outgoing side of an edge to another shard. A node may have very many edges, so the expansion
// fails early if `caller` asks to stop, as when a client has disconnected.
Result<std::vector<Neighbor>> expand_out(rivize::Txn& txn, const Store& store, uint32_t shard,
                                         const Uuid16& node, std::optional<uint16_t> etype = {},
                                         const std::stop_token& caller = {});
Result<std::vector<Neighbor>> expand_in(rivize::Txn& txn, const Store& store, uint32_t shard,
                                        const Uuid16& node, std::optional<uint16_t> etype = {},
                                        const std::stop_token& caller = {});

// Only the edges between `node` and `other`. The node's other edges are not read.
Result<std::vector<Neighbor>> expand_out_to(rivize::Txn& txn, const Store& store, uint32_t shard,
                                            const Uuid16& node, const Uuid16& other,
                                            std::optional<uint16_t> etype = {},
                                            const std::stop_token& caller = {});
Result<std::vector<Neighbor>> expand_in_from(rivize::Txn& txn, const Store& store, uint32_t shard,
                                             const Uuid16& node, const Uuid16& other,
                                             std::optional<uint16_t> etype = {},
                                             const std::stop_token& caller = {});

}  // namespace kelbrant::graph
