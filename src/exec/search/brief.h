// A summary without a model: the sentences of some texts that say most about a query.

#pragma once

#include <cstddef>
#include <span>
#include <stop_token>
#include <string>
#include <string_view>

#include "graph/acl.h"
#include "index/text/text_index.h"

namespace kelbrant::exec::search {

// At most `sentences`, the best first, none twice, and none that the query itself has: whoever asks
// knows the question. A sentence scores by its query terms, of which rare ones count more. Only
// `episodes`, which the caller may see, decide what is rare: scores must not reveal the words of
// other groups. Empty if no sentence has a query term. Looks at no further sentence once `caller`
// is stopped.
Result<std::string> extractive_brief(index::TextIndex& index, const graph::AclFilter& episodes,
                                     std::span<const std::string_view> texts,
                                     std::string_view query, size_t sentences,
                                     const std::stop_token& caller);

}  // namespace kelbrant::exec::search
