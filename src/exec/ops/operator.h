// The operators that run a statement: a tree of iterators, built from its plan, that is asked for
// one row after another. They all work in one row (row.h): each fills the slots that it binds.

#pragma once

#include <memory>
#include <string>
#include <vector>

#include "base/function_ref.h"
#include "cypher/plan.h"
#include "exec/context.h"
#include "exec/row.h"

namespace kelbrant::exec {

class Operator {
 public:
  virtual ~Operator() = default;

  // Starts over, for what the row now holds in the slots that were bound before this operator.
  virtual void restart() = 0;

  // Fills in the next row; false at the end. After an error the statement has failed. Between two
  // calls the caller must not change the slots that this operator has bound.
  virtual Result<bool> next(ExecContext& context, Row& row) = 0;
};

using OperatorPtr = std::unique_ptr<Operator>;

// A clause that changes the graph. It runs once, for all rows of the clauses before it, after these
// have ended: so no clause sees another one's changes half done.
class WriteClause {
 public:
  virtual ~WriteClause() = default;

  // Stages the changes for the rows in order, and fills the slots of the names that it binds. The
  // clauses after it go on with what it leaves in `rows`.
  virtual Result<> run(ExecContext& context, std::vector<Row>& rows) = 0;
};

// Makes the clause for a writing plan node, and gives slots to the names that it binds.
using WriteClauses =
    FunctionRef<Result<std::unique_ptr<WriteClause>>(const cypher::plan::Node& node, Slots& slots)>;

// The operators of a plan, or of a part of one. Without `writes`, a node that writes is an error.
// They keep views into the plan. Every row that they work in has `slots.count()` values.
Result<OperatorPtr> build(const cypher::plan::Node& root, Slots& slots,
                          const WriteClauses* writes = nullptr);

}  // namespace kelbrant::exec
