// Clue expansion, for questions that are not worded as the memory states the answer: a model is
// shown what was found so far and names clues, each of which adds legs of its own.

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "base/hash/blake3.h"
#include "base/threads/mutex.h"
#include "exec/search/candidate.h"
#include "exec/search/context.h"

namespace kelbrant::exec::search {

// Caches the model's answers, so that a repeated question costs no call. Thread-safe: all searches
// of a shard share one.
class ClueCache {
 public:
  using Clues = std::vector<std::string>;

  // Nothing if there is no entry, or if it is older than `most_seconds`.
  std::optional<Clues> find(const Blake3Digest& question, int64_t now_us, uint64_t most_seconds);

  void put(const Blake3Digest& question, int64_t now_us, Clues clues);

 private:
  struct Entry {
    int64_t at_us;
    Clues clues;
  };
  struct FirstBytes {
    size_t operator()(const Blake3Digest& digest) const { return load_le<size_t>(digest.data()); }
  };

  Mutex mutex_;
  std::unordered_map<Blake3Digest, Entry, FirstBytes> entries_ GUARDED_BY(mutex_);
};

// Appends the legs of the clues. Without a model, or if it fails, there are none. `group_id` is the
// first of the request, or empty.
Result<> apply_clue_expansion(SearchContext& context, const pb::SearchRecipe& recipe,
                              std::string_view query, std::string_view group_id,
                              pb::QueryIntent intent, std::vector<Leg>& legs);

}  // namespace kelbrant::exec::search
