// What a node learns from its searches, beside how often each element is found (stats_buffer.h).
// Nothing here is worth a failed search: recording neither fails nor waits.

#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "graph/learning/fusion.h"
#include "graph/types.h"

namespace kelbrant::dream {

struct ScoredElement {
  graph::Uuid16 uuid;
  float score = 0;
};

// Any thread may use it.
class SearchLearning {
 public:
  virtual ~SearchLearning() = default;

  // Elements that were found together belong together.
  virtual void record_result_set(std::span<const ScoredElement> results) = 0;

  // What a session was given, and what it was given next.
  virtual void record_transitions(std::span<const graph::Uuid16> earlier,
                                  std::span<const graph::Uuid16> later) = 0;

  // --- The weights of a group, which searches with the reranker LEARNED use ---

  // Remembers how a result came to its score, to learn from if it is rated.
  virtual void record_retrieval(std::string_view group_id, const graph::Uuid16& element,
                                const graph::fusion::Vector& components, int64_t now_ms) = 0;

  // An element that was used after it had been found was worth finding.
  virtual void implicit_access(std::string_view group_id, const graph::Uuid16& element,
                               int64_t last_access_ms, float learning_rate) = 0;

  // False if the retrieval is not remembered.
  virtual bool feedback(std::string_view group_id, const graph::Uuid16& element, bool useful,
                        float learning_rate) = 0;
};

}  // namespace kelbrant::dream
