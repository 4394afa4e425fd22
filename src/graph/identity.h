// Identifiers that are derived from what they stand for. The same statement gets the same uuid on
// every node and at every time, so stating it again confirms the edge and makes no second one.

#pragma once

#include <initializer_list>
#include <span>
#include <string_view>
#include <vector>

#include "base/bytes.h"
#include "graph/types.h"

namespace kelbrant::graph::identity {

// Each part is hashed behind its length, so that no two lists of parts are the same bytes.
Uuid16 uuid_of_parts(std::string_view tag, std::initializer_list<ByteView> parts);

// `tag` keeps the kinds of link apart.
Uuid16 link_edge_uuid(std::string_view tag, const Uuid16& a, const Uuid16& b, ByteView payload);

Uuid16 fact_edge_uuid(const Uuid16& source, const Uuid16& target, std::string_view relation);

// The union of both lists, ascending and without duplicates, for a fact that is stated again.
std::vector<Bytes> merged_episode_provenance(std::vector<Bytes> episodes,
                                             std::span<const Bytes> others);
std::vector<Bytes> merged_episode_provenance(std::vector<Bytes> episodes, const Uuid16& other);

}  // namespace kelbrant::graph::identity
