// Full-text search of one shard by BM25.
//
//   const Query query = TRY(Query::parse("red apple"));
//   for (const TextHit& hit : TRY(search(index, {.field = 0, .query = query, .filter = filter,
//                                                .limit = 10}))) ...
//
// The statistics count only documents that the caller may see, so the scores of one tenant reveal
// nothing about another's documents.

#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "base/function_ref.h"
#include "graph/acl.h"
#include "graph/error.h"
#include "index/text/query.h"
#include "index/text/text_index.h"

namespace kelbrant::index {

struct TextHit {
  // A word that names its field can find an edge in a search for nodes, maybe with a node's uuid.
  storage::ElementKind kind = storage::ElementKind::kNode;
  Uuid16 element;
  float score = 0;

  bool operator==(const TextHit&) const = default;
};

// Statistics over several shards, which replace a shard's own when they are searched as one.
struct Bm25GlobalStats {
  uint64_t frequency(std::string_view term) const {
    const auto found = dfs.find(term);
    return found == dfs.end() ? 0 : found->second;
  }

  const std::map<std::string, uint64_t, std::less<>>& dfs;  // how many documents have each term
  uint64_t doc_count = 0;
  float avgdl = 0;  // the mean length of a document
};

// Whether an element may be a hit. Called only for elements that would be one.
using CandidateAdmission = FunctionRef<Result<bool>(const TextHit& hit)>;

struct TextSearch {
  uint8_t field = 0;  // of the words that name none
  const Query& query;
  const graph::AclFilter& filter;
  uint64_t limit = 0;
  std::optional<CandidateAdmission> admission = {};
  const Bm25GlobalStats* global = nullptr;
  std::stop_token stop = {};  // ends the search with an error
};

// The best hits, in descending order of their scores and among equals in that of their uuids.
Result<std::vector<TextHit>> search(TextIndex& index, const TextSearch& search);

// What a shard adds to the global statistics: of a field, and of each term in it.
struct CorpusContribution {
  Corpus corpus;
  std::map<std::string, uint64_t, std::less<>> dfs;
};
Result<CorpusContribution> filtered_corpus_contribution(TextIndex& index, uint8_t field,
                                                        std::span<const std::string> terms,
                                                        const graph::AclFilter& filter);

// The inverse document frequency of a term, among the elements that pass the filter.
Result<float> term_idf(TextIndex& index, uint8_t field, std::string_view term,
                       const graph::AclFilter& filter);

}  // namespace kelbrant::index
