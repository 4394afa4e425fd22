// The few sentences of some texts that say most about a query, without a model.

#pragma once

#include <cstddef>
#include <span>
#include <string>
#include <string_view>

#include "index/text/scorer_error.h"
#include "index/text/text_index.h"

namespace kelbrant::exec::search {

// At most so many, the best first. A sentence counts by the terms that it shares with the query,
// and those that few of the shard's episodes have tell the most. Empty if no sentence has any.
index::ScorerResult<std::string> extractive_brief(index::TextIndex& episodes,
                                                  std::span<const std::string> texts,
                                                  std::string_view query, size_t sentences);

}  // namespace kelbrant::exec::search
