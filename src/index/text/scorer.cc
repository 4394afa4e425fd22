#include "index/text/scorer.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <limits>
#include <utility>

#include "index/text/candidates.h"

namespace kelbrant::index {
namespace {

// The two parameters of BM25 are k1 = 1.2 and b = 0.75.
constexpr float kTopFactor = 2.2F;         // k1 + 1: no term scores more than this times its idf
constexpr double kLeastNorm = 0.25 * 1.2;  // of a document without any length

float idf_of(uint64_t doc_count, uint64_t frequency) {
  const auto n = static_cast<float>(doc_count);
  const auto df = static_cast<float>(frequency);
  return std::log(((n - df) + 0.5F) / (df + 0.5F) + 1.0F);
}

float mean_length(const Corpus& corpus) {
  if (corpus.doc_count == 0) return 0;
  return static_cast<float>(corpus.total_len) / static_cast<float>(corpus.doc_count);
}

using Pieces = std::vector<std::span<const Posting>>;

Pieces visible_pieces(const TextView& view, const PostingList& postings) {
  Pieces pieces;
  for (const ScopeRange& scope : view.visible.scopes) postings.find(scope, pieces);
  return pieces;
}

uint64_t count(const Pieces& pieces) {
  uint64_t count = 0;
  for (const auto& piece : pieces) count += piece.size();
  return count;
}

// A term of the query in one field, with what the caller may see of its postings.
struct Leaf {
  float score(const DocumentPages& documents, uint32_t document, uint32_t frequency) const {
    const auto length = static_cast<float>(documents.length(document));
    const auto tf = static_cast<float>(frequency);
    const float norm = ((length / mean) * 0.75F + 0.25F) * 1.2F;
    return (idf * (tf * kTopFactor)) / (norm + tf);
  }
  float bound() const { return std::max(idf, 0.0F) * kTopFactor; }
  // How often a document must have the term to reach this score. Errs on the low side.
  double least_frequency(double score) const {
    const double top = bound();
    return score <= 0 ? 0 : score * kLeastNorm / std::max(top - score, top * 0x1p-10);
  }

  LeafKey key;
  const PostingList* postings = nullptr;
  Pieces pieces;
  uint64_t count = 0;
  float idf = 0;
  float mean = 0;  // length of a document; not 0
};

class Search {
 public:
  Search(const TextSearch& request, std::vector<LeafKey> keys, const TextView& view)
      : request_(request), words_(request.query.words()), view_(view) {
    leaves_.reserve(keys.size());
    for (size_t i = 0; i < keys.size(); ++i) leaves_.push_back(leaf(keys[i], *view.postings[i]));
  }

  Result<std::vector<TextHit>> run() {
    if (!is_disjunction()) {
      match_words();
      return best_hits();
    }
    // Documents that cannot be among the best `wanted` are skipped. An admission test may refuse
    // some, so it wants more than the limit; if too few are left, all are scored.
    uint64_t wanted = request_.limit;
    if (request_.admission) wanted += std::min(wanted, kUnlimited - wanted) / 4 + 16;
    // With global statistics an idf may be negative, and the bounds do not hold.
    if (std::ranges::any_of(leaves_, [](const Leaf& leaf) { return leaf.idf < 0; })) {
      wanted = kUnlimited;
    }
    const bool is_complete = add_up(wanted);
    std::vector<TextHit> hits = TRY(best_hits());
    if (is_complete || hits.size() == request_.limit) return hits;
    candidates_ = {};
    add_up(kUnlimited);
    return best_hits();
  }

 private:
  static constexpr uint64_t kUnlimited = std::numeric_limits<uint64_t>::max();

  // The caller has asked to stop. What was found so far is incomplete, and `search` fails.
  bool is_abandoned() const { return request_.stop.stop_requested(); }

  Leaf leaf(const LeafKey& key, const PostingList& postings) const {
    Leaf leaf{.key = key, .postings = &postings, .pieces = visible_pieces(view_, postings)};
    leaf.count = count(leaf.pieces);
    float mean = 0;
    if (const Bm25GlobalStats* global = request_.global) {
      leaf.idf = idf_of(global->doc_count, global->frequency(key.term));
      mean = global->avgdl;
    } else {
      const Corpus& corpus = view_.visible.corpora[key.field];
      leaf.idf = idf_of(corpus.doc_count, leaf.count);
      mean = mean_length(corpus);
    }
    constexpr float kSmallest = std::numeric_limits<float>::min();
    leaf.mean = mean > kSmallest ? mean : kSmallest;  // also if it is no number
    return leaf;
  }

  const Leaf& leaf_of(const Query::Word& word, std::string_view term) const {
    const LeafKey key{word.field.value_or(request_.field), term};
    return *std::ranges::lower_bound(leaves_, key, {}, &Leaf::key);
  }

  float score(const Leaf& leaf, const Posting& posting) const {
    return leaf.score(*view_.documents, posting.place.document, posting.frequency);
  }

  // --- Alternatives ---

  // Whether the query is just single terms joined by OR. A word that occurs with and without the
  // name of the searched field then counts once, unless it is the only one.
  bool is_disjunction() const {
    const bool has_alternatives = std::ranges::all_of(words_, [](const Query::Word& word) {
      return word.op == Query::Operator::kOr && word.terms.size() == 1;
    });
    return has_alternatives && (leaves_.size() > 1 || words_.size() == 1);
  }

  // Adds up the scores of all documents that may be among the best `wanted`: rare terms first, so
  // that documents which have only common terms can be skipped. Returns whether all were scored.
  bool add_up(uint64_t wanted) {
    std::ranges::stable_sort(leaves_, [](const Leaf& a, const Leaf& b) {
      return a.bound() != b.bound() ? a.bound() > b.bound() : a.key.term < b.key.term;
    });
    // The most that a document can get from this leaf and those after it.
    std::vector<double> rest(leaves_.size() + 1);
    for (size_t i = leaves_.size(); i-- > 0;) rest[i] = rest[i + 1] + leaves_[i].bound();

    double enough = -std::numeric_limits<double>::infinity();
    uint64_t work = kUnlimited / 2;  // since `enough` was last set; the first time does not wait
    const auto narrow = [&](double rest) {
      if (candidates_.size() <= wanted || work < 4 * candidates_.size()) return;
      work = 0;
      enough = score_of_place(wanted);
      candidates_.drop_if([&](const Candidate& c) { return c.score + rest < enough; });
    };

    for (size_t i = 0; i < leaves_.size() && !is_abandoned(); ++i) {
      const Leaf& leaf = leaves_[i];
      if (rest[i] < enough && candidates_.size() < leaf.count / kLookUpCost) {
        for (Candidate& candidate : candidates_) {
          const auto frequency = leaf.postings->frequency(candidate.place);
          if (!frequency) continue;
          candidate.score += score(leaf, {candidate.place, *frequency});
        }
        work += candidates_.size();
      } else {
        for (const std::span<const Posting> piece : leaf.pieces) {
          // A score needs the document's length, which is a cache miss. So documents that cannot be
          // among the best are skipped before that.
          const double least_frequency = leaf.least_frequency(enough - rest[i + 1]);
          for (const Posting& posting : piece) {
            Candidate* const candidate = candidates_.find(posting.place.document);
            if (!candidate && posting.frequency < least_frequency) continue;
            const float more = score(leaf, posting);
            if (candidate) {
              candidate->score += more;
            } else if (more + rest[i + 1] >= enough) {
              candidates_.add({posting.place, more});
            }
          }
          work += piece.size();
          narrow(rest[i]);
        }
      }
      narrow(rest[i + 1]);
    }
    return enough == -std::numeric_limits<double>::infinity();
  }

  // A little below the score of the candidate in this place, so that no rounding of a sum matters.
  double score_of_place(uint64_t place) {
    std::vector<float> scores;
    scores.reserve(candidates_.size());
    for (const Candidate& candidate : candidates_) scores.push_back(candidate.score);
    std::ranges::nth_element(scores, scores.begin() + (place - 1), std::greater());
    const double rounding = static_cast<double>(leaves_.size() + 8) * 0x1p-23;
    return scores[place - 1] * (1 - std::min(rounding, 1.0));
  }

  // --- Any other query ---

  // Goes word by word. A candidate must match the last AND or a word after it.
  void match_words() {
    for (uint32_t i = 0; i < words_.size() && !is_abandoned(); ++i) {
      const Query::Word& word = words_[i];
      const bool all_so_far = word.op == Query::Operator::kAnd;
      const auto match = [&](Place place, float score) {
        Candidate* candidate = candidates_.find(place.document);
        const bool counts = candidate && candidate->word >= last_and_;
        if (all_so_far && !counts) return;
        if (!candidate) return candidates_.add({place, score, i});
        candidate->score = counts ? candidate->score + score : score;
        candidate->word = i;
      };
      for (const auto* terms : {&word.terms, &word.or_terms}) {
        if (terms->size() == 1) {
          for_each_posting(leaf_of(word, terms->front()), match);
        } else {
          for (const Candidate& all : match_all(word, *terms)) match(all.place, all.score);
        }
      }
      if (all_so_far) last_and_ = i;
    }
    candidates_.drop_if([&](const Candidate& c) { return c.word < last_and_; });
  }

  // The documents with all these terms of a word.
  Candidates match_all(const Query::Word& word, const std::vector<std::string>& terms) const {
    Candidates all;
    for (uint32_t i = 0; i < terms.size() && !is_abandoned(); ++i) {
      for_each_posting(leaf_of(word, terms[i]), [&](Place place, float score) {
        if (i == 0) return all.add({place, score, 0});
        Candidate* candidate = all.find(place.document);
        if (!candidate || candidate->word != i - 1) return;
        candidate->score += score;
        candidate->word = i;
      });
    }
    all.drop_if([&](const Candidate& c) { return c.word != terms.size() - 1; });
    return all;
  }

  template <typename Visitor>
  void for_each_posting(const Leaf& leaf, Visitor visit) const {
    for (const std::span<const Posting> piece : leaf.pieces) {
      for (const Posting& posting : piece) visit(posting.place, score(leaf, posting));
    }
  }

  // --- Hits ---

  Result<std::vector<TextHit>> best_hits() {
    const auto hit = [&](const Candidate& candidate) {
      const uint32_t document = candidate.place.document;
      return TextHit{kind_of(view_.documents->field(document)), view_.documents->uuid(document),
                     candidate.score};
    };
    const auto is_better = [&](const Candidate& a, const Candidate& b) {
      if (a.score != b.score) return a.score > b.score;
      const TextHit hit_a = hit(a);
      const TextHit hit_b = hit(b);
      return std::pair(hit_a.element, hit_a.kind) < std::pair(hit_b.element, hit_b.kind);
    };
    std::vector<TextHit> hits;
    auto next = candidates_.begin();
    while (hits.size() < request_.limit && next != candidates_.end()) {
      // Reading uuids causes cache misses, so only the best and those equal to the last are sorted.
      const uint64_t missing = request_.limit - hits.size();
      auto end = candidates_.end();
      if (missing < static_cast<uint64_t>(end - next)) {
        const auto last = next + (missing - 1);
        std::ranges::nth_element(next, last, end, std::greater(), &Candidate::score);
        end = std::partition(last + 1, end, [least = last->score](const Candidate& candidate) {
          return candidate.score == least;
        });
      }
      std::sort(next, end, is_better);
      for (; hits.size() < request_.limit && next != end; ++next) {
        const TextHit best = hit(*next);
        if (!request_.admission || TRY((*request_.admission)(best))) hits.push_back(best);
      }
    }
    return hits;
  }

  // A look-up in a list costs about as much as reading so many postings.
  static constexpr uint64_t kLookUpCost = 64;

  const TextSearch& request_;
  const std::vector<Query::Word>& words_;
  const TextView& view_;
  std::vector<Leaf> leaves_;
  Candidates candidates_;
  uint32_t last_and_ = 0;
};

}  // namespace

Result<std::vector<TextHit>> search(TextIndex& index, const TextSearch& search) {
  std::vector<LeafKey> keys;
  for (const Query::Word& word : search.query.words()) {
    for (const auto* terms : {&word.terms, &word.or_terms}) {
      for (const std::string& term : *terms) {
        keys.push_back({word.field.value_or(search.field), term});
      }
    }
  }
  std::ranges::sort(keys);
  const auto repeated = std::ranges::unique(keys);
  keys.erase(repeated.begin(), repeated.end());

  const TextView view = TRY(index.view(keys, search.filter));
  if (search.limit == 0) return {};
  std::vector<TextHit> hits = TRY(Search(search, std::move(keys), view).run());
  if (search.stop.stop_requested()) {
    return fail(Error(Error::kCancelled, "nobody waits for the hits"));
  }
  return hits;
}

Result<CorpusContribution> filtered_corpus_contribution(TextIndex& index, uint8_t field,
                                                        std::span<const std::string> terms,
                                                        const graph::AclFilter& filter) {
  std::vector<LeafKey> keys;
  for (const std::string& term : terms) keys.push_back({field, term});
  const TextView view = TRY(index.view(keys, filter));
  CorpusContribution contribution{.corpus = view.visible.corpora[field], .dfs = {}};
  for (size_t i = 0; i < keys.size(); ++i) {
    contribution.dfs[terms[i]] = count(visible_pieces(view, *view.postings[i]));
  }
  return contribution;
}

Result<float> term_idf(TextIndex& index, uint8_t field, std::string_view term,
                       const graph::AclFilter& filter) {
  const LeafKey key{field, term};
  const TextView view = TRY(index.view({&key, 1}, filter));
  return idf_of(view.visible.corpora[field].doc_count,
                count(visible_pieces(view, *view.postings[0])));
}

}  // namespace kelbrant::index
