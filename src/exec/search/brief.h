// What texts say about a query, found without a model.

#pragma once

#include <cstddef>
#include <span>
#include <stop_token>
#include <string>
#include <string_view>

#include "exec/context.h"
#include "graph/acl.h"
#include "index/text/text_index.h"

namespace kelbrant::exec::search {

struct Told {
  std::string_view text;
  std::string_view reply = {};  // what was said next
};

// At most `sentences`, the best first, none twice, and none that the query itself has: whoever asks
// knows the question. Any other question is there only with the sentence that follows it, and so
// answers it. A sentence scores by its query terms, of which rare ones count more. Only
// `episodes`, which the caller may see, decide what is rare: scores must not reveal the words of
// other groups. Empty if no sentence has a query term. Looks at no further sentence once `caller`
// is stopped.
Result<std::string> extractive_brief(index::TextIndex& index, const graph::AclFilter& episodes,
                                     std::span<const Told> texts, std::string_view query,
                                     size_t sentences, const std::stop_token& caller);

// What a model is to read of a text that may be long. It begins where most of the query is said
// within a sentence or two, and the text's own beginning follows: wherever the model stops reading,
// it misses what matters least.
Result<std::string> passage_about(const ExecContext& view, std::string_view text,
                                  std::string_view query);

}  // namespace kelbrant::exec::search
