// The functions that Cypher can call. Names are matched byte for byte.

#pragma once

#include <cstddef>
#include <span>
#include <string_view>

#include "exec/eval/expression.h"

namespace kelbrant::exec {

// The arguments of one call. A function evaluates those it needs, in its own order.
class Arguments {
 public:
  Arguments(std::span<const ExpressionPtr> expressions, Row& row, ExecContext& context)
      : context(context), expressions_(expressions), row_(row) {}

  size_t size() const { return expressions_.size(); }
  Result<RuntimeValue> eval(size_t index) const {
    const Expression& expression = *expressions_[index];
    if (const RuntimeValue* stored = expression.find(row_, context)) return *stored;
    RuntimeValue value = TRY(expression.eval(row_, context));
    TRY(keep_large(value, context, kept_));
    return value;
  }

  ExecContext& context;

 private:
  std::span<const ExpressionPtr> expressions_;
  Row& row_;
  mutable KeptMemory kept_;  // of the arguments, until the call ends
};

struct Function {
  std::string_view name;
  size_t min_arguments;
  Result<RuntimeValue> (*call)(const Arguments& arguments);
};

// Null if there is none.
const Function* find_function(std::string_view name);

// The stored embedding, as a list of floats; null if there is none.
Result<RuntimeValue> load_embedding(ExecContext& context, uint8_t vector_kind,
                                    const Uuid16& element);

}  // namespace kelbrant::exec
