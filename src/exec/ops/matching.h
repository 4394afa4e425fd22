// Whether an element has one of the labels or types that a pattern lists. An empty list admits all,
// and names that the shard has never seen match nothing.

#pragma once

#include <algorithm>
#include <string_view>

#include "cypher/ast.h"
#include "exec/context.h"

namespace kelbrant::exec {

inline bool labels_match(cypher::ast::Names wanted, const pb::NodeRecord& node,
                         const ExecContext& context) {
  return wanted.empty() || std::ranges::any_of(wanted, [&](std::string_view label) {
           const std::optional<uint32_t> id = context.schema.label_id(label);
           return id && std::ranges::find(node.labels, *id) != node.labels.end();
         });
}

inline bool etype_matches(cypher::ast::Names wanted, const pb::EdgeRecord& edge,
                          const ExecContext& context) {
  return wanted.empty() || std::ranges::any_of(wanted, [&](std::string_view etype) {
           return context.schema.etype_id(etype) == edge.etype;
         });
}

}  // namespace kelbrant::exec
