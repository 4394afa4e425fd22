// Expressions, ready to be evaluated for one row after another: names have become slots, and the
// functions and operators are settled. Values that stand in the row are read there, not copied.
//
// Every operand is evaluated, from left to right, also where the first one decides: `false AND x`
// fails when x does.
//
// No script outlives its caller: every evaluation first asks whether somebody waits for it, and
// takes no longer by itself than it takes to walk its operands, which have a largest size.

#pragma once

#include <memory>
#include <vector>

#include "cypher/ast.h"
#include "exec/context.h"
#include "exec/row.h"

namespace kelbrant::exec {

class Expression {
 public:
  virtual ~Expression() = default;

  // List comprehensions put their variables into the row, where only they look for them.
  Result<RuntimeValue> eval(Row& row, ExecContext& context) const {
    TRY(context.check_wanted());
    return compute(row, context);
  }

  // The value if the row, the parameters or the expression hold it already; null if it has to be
  // computed. It stands until the row changes.
  virtual const RuntimeValue* find(const Row&, const ExecContext&) const { return nullptr; }

 private:
  virtual Result<RuntimeValue> compute(Row& row, ExecContext& context) const = 0;
};

using ExpressionPtr = std::unique_ptr<const Expression>;

// It keeps views into the script. Names mean what they mean to the clause that is being built. A
// name that nothing binds fails only when it is evaluated, and so does an unknown function.
ExpressionPtr compile(const cypher::ast::Expr& expr, Slots& slots);

// Whether the predicate is true; null and values of other kinds are not.
Result<bool> holds(const Expression& predicate, Row& row, ExecContext& context);

// The same as `eval`, for what the row is going to keep. It may not nest too deep.
Result<RuntimeValue> eval_column(const Expression& column, Row& row, ExecContext& context);

// A value that a clause gives to the rows.
struct Column {
  ExpressionPtr value;
  Slot slot;
};

// `eval_column` for each, into its slot. Together they may not be too large. `kept` counts what
// they take, if it is much, until the next row.
Result<> eval_columns(const std::vector<Column>& columns, Row& row, ExecContext& context,
                      KeptMemory& kept);

// Of an expression that stands outside of any row, as that of a LIMIT: literals and parameters.
Result<RuntimeValue> eval_constant(const cypher::ast::Expr& expr, ExecContext& context);

}  // namespace kelbrant::exec
