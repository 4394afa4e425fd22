// Compiled expressions, to be evaluated for one row after another: names are resolved to slots, and
// functions are looked up. Values that stand in the row are read there, not copied.
//
// There is no short-circuit: every operand is evaluated, from left to right, so `false AND x` fails
// when x does.
//
// Cancellation: every evaluation first checks that the caller still waits. By itself it takes no
// longer than a walk over its operands, whose size is limited.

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

  // The row is not const because list comprehensions put their variables into slots of it.
  Result<RuntimeValue> eval(Row& row, ExecContext& context) const {
    TRY(context.check_wanted());
    return compute(row, context);
  }

  // The value if the row, the parameters or the expression hold it already; null if it has to be
  // computed. The pointer is valid until the row changes.
  virtual const RuntimeValue* find(const Row&, const ExecContext&) const { return nullptr; }

 private:
  virtual Result<RuntimeValue> compute(Row& row, ExecContext& context) const = 0;
};

using ExpressionPtr = std::unique_ptr<const Expression>;

// The result keeps views into the script. Names are looked up in the scope of the clause that is
// being built. An unbound name or an unknown function fails only when it is evaluated.
ExpressionPtr compile(const cypher::ast::Expr& expr, Slots& slots);

// Whether the predicate is true; null and values of other kinds are not.
Result<bool> holds(const Expression& predicate, Row& row, ExecContext& context);

// `eval` for a value that the row keeps. Fails if it is too large or nests too deep.
Result<RuntimeValue> eval_column(const Expression& column, Row& row, ExecContext& context);

// Counts a value that is held while others are computed, unless it is small.
Result<> keep_large(const RuntimeValue& value, ExecContext& context, KeptMemory& kept);

// A value that a clause gives to the rows.
struct Column {
  ExpressionPtr value;
  Slot slot;
};

// `eval_column` for each, into its slot. Fails if they are too large together. `kept` holds the
// memory of large values until the next row.
Result<> eval_columns(const std::vector<Column>& columns, Row& row, ExecContext& context,
                      KeptMemory& kept);

// Evaluates an expression without variables, such as the count of a LIMIT.
Result<RuntimeValue> eval_constant(const cypher::ast::Expr& expr, ExecContext& context);

}  // namespace kelbrant::exec
