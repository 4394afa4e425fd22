// The operators of Cypher, for operands that have been evaluated. Numbers are integers, timestamps
// and floats; where two of them are compared, both count as floats.

#pragma once

#include <compare>
#include <optional>
#include <string>
#include <string_view>

#include "cypher/ast.h"
#include "exec/context.h"
#include "exec/error.h"
#include "exec/value.h"

namespace kelbrant::exec {

Result<RuntimeValue> apply_unary(cypher::ast::UnaryOp op, const RuntimeValue& operand);
Result<RuntimeValue> apply_binary(cypher::ast::BinOp op, const RuntimeValue& left,
                                  const RuntimeValue& right, const ExecContext& context);
Result<RuntimeValue> apply_index(const RuntimeValue& base, const RuntimeValue& index);
// A bound that was not written is a null pointer.
Result<RuntimeValue> apply_slice(const RuntimeValue& base, const RuntimeValue* from,
                                 const RuntimeValue* to);

// Nothing if the value is no number.
std::optional<double> as_number(const RuntimeValue& value);

// Null equals nothing, not even null.
bool values_equal(const RuntimeValue& a, const RuntimeValue& b);

// Strings by their bytes, numbers by their value; any other pair is unordered.
std::partial_ordering compare(const RuntimeValue& a, const RuntimeValue& b);

// The first place of `part` in `text`, or `npos`.
Result<size_t> find_text(std::string_view text, std::string_view part, const ExecContext& context);

// As string concatenation and `toString` show it.
Result<std::string> display_scalar(const RuntimeValue& value);

}  // namespace kelbrant::exec
