// What the stages of a search hand to each other. The legs of a recipe each find candidates; a
// reranker makes one ranking of them, which further passes adjust.
//
// Uuids are kept as bytes; only those of returned results are formatted.

#pragma once

#include <span>
#include <string>
#include <utility>
#include <vector>

#include "graph/learning/fusion.h"
#include "storage/ids.h"
#include "wire/pb/search.h"

namespace kelbrant::exec::search {

using pb::ResultKind;
using storage::Uuid16;

struct Candidate {
  ResultKind kind = ResultKind::kNode;
  Uuid16 uuid;
  float score = 0;  // higher is better; each leg has a scale of its own

  bool operator==(const Candidate&) const = default;
};

// How every list of candidates is sorted: by score, NaN last, and among equals by uuid.
bool ranks_before(const Candidate& a, const Candidate& b);

struct Leg {
  std::string label;                  // such as "bm25:episode_content"
  std::vector<Candidate> candidates;  // the best first
};

// Every element once, with the kind that the first leg gave it and the best of its scores.
std::vector<Candidate> union_pool(std::span<const Leg> legs);

struct RankedResult : Candidate {
  // Sorts before all results that do not lead, whatever the scores.
  bool leads = false;
  bool is_stale = false;
  std::string conflict_ref;                    // empty: none
  std::vector<pb::ScoreComponent> components;  // only if the search explains itself
};

void sort_results(std::vector<RankedResult>& results);

// A reranker's answer.
struct Ranking {
  std::vector<RankedResult> results;
  // The component scores of each element, from which learned weights are trained.
  std::vector<std::pair<Uuid16, graph::fusion::Vector>> fusion_components;
};

}  // namespace kelbrant::exec::search
