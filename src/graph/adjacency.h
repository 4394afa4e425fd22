// From a node to its neighbours. The adjacency rows only say where to look: one counts when the
// edge's record and all its incidence rows agree with it, so a row that outlived its edge is never
// taken for one. If one of those rows cannot be read the expansion fails; it never comes out
// shorter.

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
// They are ordered by type, then by the other node, then by edge. Of an edge to another shard this
// one holds only the outgoing side. A node may have very many, so whoever reads for a caller can
// have the expansion fail once that one has left.
Result<std::vector<Neighbor>> expand_out(rivize::Txn& txn, const Store& store, uint32_t shard,
                                         const Uuid16& node, std::optional<uint16_t> etype = {},
                                         const std::stop_token& caller = {});
Result<std::vector<Neighbor>> expand_in(rivize::Txn& txn, const Store& store, uint32_t shard,
                                        const Uuid16& node, std::optional<uint16_t> etype = {},
                                        const std::stop_token& caller = {});

// Those of them that join the node with `other`. However many edges the node has, only these are
// read.
Result<std::vector<Neighbor>> expand_out_to(rivize::Txn& txn, const Store& store, uint32_t shard,
                                            const Uuid16& node, const Uuid16& other,
                                            std::optional<uint16_t> etype = {},
                                            const std::stop_token& caller = {});
Result<std::vector<Neighbor>> expand_in_from(rivize::Txn& txn, const Store& store, uint32_t shard,
                                             const Uuid16& node, const Uuid16& other,
                                             std::optional<uint16_t> etype = {},
                                             const std::stop_token& caller = {});

}  // namespace kelbrant::graph
