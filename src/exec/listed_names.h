// Whether an element has the labels or types that a pattern lists.

#pragma once

#include <algorithm>
#include <cstdint>
#include <string_view>
#include <vector>

#include "cypher/ast.h"
#include "exec/context.h"
#include "graph/names.h"

namespace kelbrant::exec {

// The names that a pattern lists, with their ids on the shard that is read. An empty list admits
// all elements. Used by one thread.
template <uint16_t (storage::SchemaRegistry::*kIdOf)(std::string_view) const>
class ListedNames {
 public:
  explicit ListedNames(cypher::ast::Names names) : names_(names) {}

  bool empty() const { return names_.empty(); }

  // A name keeps its id, so each is looked up only until it has one.
  const std::vector<uint16_t>& ids(const ExecContext& context) const {
    ids_.resize(names_.size(), storage::SchemaRegistry::kUnknown);
    for (size_t i = 0; i < ids_.size(); ++i) {
      if (ids_[i] == storage::SchemaRegistry::kUnknown) {
        ids_[i] = (context.store.names().*kIdOf)(names_[i]);
      }
    }
    return ids_;
  }

 private:
  cypher::ast::Names names_;
  mutable std::vector<uint16_t> ids_;
};

class ListedLabels : public ListedNames<&storage::SchemaRegistry::label_id> {
 public:
  using ListedNames::ListedNames;

  bool admits(const pb::NodeRecord& node, const ExecContext& context) const {
    return empty() || std::ranges::any_of(ids(context), [&](uint16_t label) {
             return graph::has_label(node, label);
           });
  }
};

class ListedTypes : public ListedNames<&storage::SchemaRegistry::etype_id> {
 public:
  using ListedNames::ListedNames;

  bool admits(uint32_t etype, const ExecContext& context) const {
    return empty() || std::ranges::find(ids(context), etype) != ids(context).end();
  }
};

}  // namespace kelbrant::exec
