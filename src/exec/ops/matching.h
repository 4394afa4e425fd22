// Whether an element has one of the labels or types that a pattern lists. An empty list admits all.

#pragma once

#include <algorithm>
#include <string_view>

#include "cypher/ast.h"
#include "graph/names.h"

namespace kelbrant::exec {

inline bool labels_match(cypher::ast::Names wanted, const pb::NodeRecord& node) {
  return wanted.empty() || std::ranges::any_of(wanted, [&](std::string_view label) {
           return graph::has_label(node, label);
         });
}

inline bool etype_matches(cypher::ast::Names wanted, const pb::EdgeRecord& edge) {
  return wanted.empty() || std::ranges::any_of(wanted, [&](std::string_view etype) {
           return graph::has_etype(edge, etype);
         });
}

}  // namespace kelbrant::exec
