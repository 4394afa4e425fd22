// The elements of CREATE and MERGE patterns, ready to become records. Every element must bring its
// `uuid`; nothing here makes one up.

#pragma once

#include <string_view>
#include <utility>
#include <vector>

#include "cypher/ast.h"
#include "exec/eval/expression.h"
#include "exec/write/write_run.h"

namespace kelbrant::exec {

// The map in the braces of an element.
class PatternProps {
 public:
  PatternProps(const cypher::ast::Expr* props, Slots& slots);

  bool has_uuid() const { return uuid_ != nullptr; }
  Result<Uuid16> uuid(Row& row, ExecContext& context) const;

  // Stores all other properties in the record.
  template <typename Record>
  Result<> apply(Row& row, ExecContext& context, Record& record) const;

 private:
  ExpressionPtr uuid_;
  std::vector<std::pair<std::string_view, ExpressionPtr>> others_;
};

class NewNode {
 public:
  NewNode(const cypher::ast::NodePattern& pattern, Slots& slots)
      : props_(pattern.props, slots), labels_(pattern.labels) {}

  const PatternProps& props() const { return props_; }
  Result<NodeRef> stage(const Uuid16& uuid, Row& row, WriteRun& run) const;

 private:
  PatternProps props_;
  cypher::ast::Names labels_;
};

class NewEdge {
 public:
  NewEdge(const cypher::ast::RelPattern& pattern, Slots& slots)
      : props_(pattern.props, slots),
        types_(pattern.types),
        points_left_(pattern.direction == cypher::ast::Direction::kIn) {}

  const PatternProps& props() const { return props_; }
  bool has_type() const { return !types_.empty(); }

  // `left` and `right` are the nodes beside the relationship as written; its arrow decides which
  // one is the source.
  Result<EdgeRef> stage(const Uuid16& uuid, const Uuid16& left, const Uuid16& right, Row& row,
                        WriteRun& run) const;

 private:
  PatternProps props_;
  cypher::ast::Names types_;  // the first counts
  bool points_left_;
};

}  // namespace kelbrant::exec
