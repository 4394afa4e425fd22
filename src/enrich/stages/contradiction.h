// Asking whether facts can hold at once.

#pragma once

#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <tuple>
#include <vector>

#include "graph/types.h"
#include "inference/model/answer.h"

namespace kelbrant::enrich {

// Whether two relations between the same entities exclude each other by their names alone, such as
// LIKES and DISLIKES.
bool structural_contradiction(std::string_view relation, std::string_view other);

// The uuid of the `Conflict` node for a dispute between these facts, given their uuids as texts.
// Whoever finds the same dispute gets the same node.
graph::Uuid16 conflict_uuid(const std::set<std::string>& disputed_facts);

// A fact as the model sees it.
struct ExtractedEdge {
  std::string name;  // of the relation
  std::string fact;
  std::string source_entity;
  std::string target_entity;
};

// A stored fact that the new one may contradict.
struct EdgeCandidate {
  std::string uuid;
  std::string name;
  std::string fact;
};

struct InvalidationItem {
  ExtractedEdge new_fact;
  std::vector<EdgeCandidate> candidates;

  // The context of the prompt `invalidation`.
  inference::Json context() const;
};

struct InvalidationVerdict {
  bool contradicts = false;
  std::optional<std::string> contradicted_edge_uuid;
  std::string reasoning;

  static constexpr std::string_view kName = "InvalidationVerdict";
  static constexpr auto fields() {
    using inference::field;
    return std::tuple(field("contradicts", &InvalidationVerdict::contradicts),
                      field("contradicted_edge_uuid", &InvalidationVerdict::contradicted_edge_uuid),
                      field("reasoning", &InvalidationVerdict::reasoning));
  }
};

// The verdict on the item with this number, counted from 0.
struct IndexedInvalidation {
  uint32_t index = 0;
  InvalidationVerdict verdict;

  static constexpr std::string_view kName = "IndexedInvalidation";
  static constexpr auto fields() {
    using inference::field;
    return std::tuple(field("index", &IndexedInvalidation::index),
                      field("verdict", &IndexedInvalidation::verdict));
  }
};

struct BatchedInvalidations {
  std::vector<IndexedInvalidation> verdicts;

  static constexpr std::string_view kName = "BatchedInvalidations";
  static constexpr auto fields() {
    return std::tuple(inference::field("verdicts", &BatchedInvalidations::verdicts));
  }
};

}  // namespace kelbrant::enrich
