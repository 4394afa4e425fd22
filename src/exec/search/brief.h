// The few sentences of some texts that say most about a query, without a model.

#pragma once

#include <cstddef>
#include <span>
#include <string>
#include <string_view>

#include "graph/acl.h"
#include "index/text/scorer_error.h"
#include "index/text/text_index.h"

namespace kelbrant::exec::search {

// At most so many, the best first. A sentence counts by the terms that it shares with the query,
// and those tell the most that few of these episodes have: others than the caller's would tell it
// which words their owners use. Empty if no sentence has any.
index::ScorerResult<std::string> extractive_brief(index::TextIndex& index,
                                                  const graph::AclFilter& episodes,
                                                  std::span<const std::string> texts,
                                                  std::string_view query, size_t sentences);

}  // namespace kelbrant::exec::search
