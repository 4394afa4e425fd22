#include "exec/eval/operators.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>
#include <string_view>
#include <utility>

#include <fmt/core.h>

#include "base/text/text.h"

namespace kelbrant::exec {
namespace {

using cypher::ast::BinOp;
using cypher::ast::UnaryOp;
using storage::Timestamp;

// An integer or a timestamp.
std::optional<int64_t> as_exact(const RuntimeValue& value) {
  if (const auto* number = value.as<int64_t>()) return *number;
  if (const auto* time = value.as<Timestamp>()) return time->us;
  return std::nullopt;
}

// True, false or, for null, nothing.
using Truth = std::optional<bool>;

Result<Truth> as_truth(const RuntimeValue& value) {
  if (value.is_null()) return std::nullopt;
  if (const bool* truth = value.as<bool>()) return *truth;
  return fail(type_error("boolean operator expects booleans"));
}

RuntimeValue truth_value(Truth truth) { return truth ? RuntimeValue(*truth) : RuntimeValue(); }

Truth combine(BinOp op, Truth left, Truth right) {
  if (op == BinOp::kXor) return left && right ? Truth(*left != *right) : std::nullopt;
  // True decides an OR, and false an AND, whatever the other side is.
  const bool decisive = op == BinOp::kOr;
  if (left == decisive || right == decisive) return decisive;
  return left && right ? Truth(!decisive) : std::nullopt;
}

Result<RuntimeValue> apply_in(const RuntimeValue& value, const RuntimeValue& list) {
  if (list.is_null()) return RuntimeValue();
  if (!list.list()) return fail(type_error("IN expects a list on the right"));
  if (value.is_null()) return RuntimeValue();
  bool saw_null = false;
  for (const RuntimeValue& item : *list.list()) {
    if (values_equal(value, item)) return RuntimeValue(true);
    saw_null |= item.is_null();
  }
  return saw_null ? RuntimeValue() : RuntimeValue(false);
}

Result<RuntimeValue> apply_string_predicate(BinOp op, const RuntimeValue& left,
                                            const RuntimeValue& right, const ExecContext& context) {
  const auto* text = left.as<std::string>();
  const auto* part = right.as<std::string>();
  if (!text || !part) return fail(type_error("string predicate expects strings"));
  if (op == BinOp::kStartsWith) return RuntimeValue(text->starts_with(*part));
  if (op == BinOp::kEndsWith) return RuntimeValue(text->ends_with(*part));
  return RuntimeValue(TRY(find_text(*text, *part, context)) != std::string::npos);
}

double apply_floats(BinOp op, double left, double right) {
  switch (op) {
    case BinOp::kAdd:
      return left + right;
    case BinOp::kSub:
      return left - right;
    case BinOp::kMul:
      return left * right;
    case BinOp::kDiv:
      return left / right;
    case BinOp::kMod:
      return std::fmod(left, right);
    default:
      return std::pow(left, right);
  }
}

Result<int64_t> apply_integers(BinOp op, int64_t left, int64_t right) {
  int64_t result = 0;
  bool overflows = false;
  switch (op) {
    case BinOp::kAdd:
      overflows = __builtin_add_overflow(left, right, &result);
      break;
    case BinOp::kSub:
      overflows = __builtin_sub_overflow(left, right, &result);
      break;
    case BinOp::kMul:
      overflows = __builtin_mul_overflow(left, right, &result);
      break;
    default:
      if (right == 0) {
        return fail(type_error(op == BinOp::kDiv ? "division by zero" : "modulo by zero"));
      }
      overflows = left == std::numeric_limits<int64_t>::min() && right == -1;
      if (!overflows) result = op == BinOp::kDiv ? left / right : left % right;
  }
  if (overflows) return fail(integer_overflow());
  return result;
}

Result<RuntimeValue> apply_arithmetic(BinOp op, const RuntimeValue& left,
                                      const RuntimeValue& right) {
  const std::optional<double> a = as_number(left);
  const std::optional<double> b = as_number(right);
  if (!a || !b) return fail(type_error("arithmetic on non-numeric operands"));
  const std::optional<int64_t> exact_a = as_exact(left);
  const std::optional<int64_t> exact_b = as_exact(right);
  if (!exact_a || !exact_b || op == BinOp::kPow) return RuntimeValue(apply_floats(op, *a, *b));
  return RuntimeValue(TRY(apply_integers(op, *exact_a, *exact_b)));
}

// Where a bound of a slice points, in a list of `size` items.
Result<size_t> slice_bound(const RuntimeValue& bound, size_t size) {
  const auto* index = bound.as<int64_t>();
  if (!index) {
    return fail(
        type_error(fmt::format("slice bound must be an integer, got {}", bound.debug_text())));
  }
  const auto end = static_cast<int64_t>(size);
  return *index < 0 ? std::max<int64_t>(*index + end, 0) : std::min(*index, end);
}

}  // namespace

Result<RuntimeValue> apply_unary(UnaryOp op, const RuntimeValue& operand) {
  if (operand.is_null()) return RuntimeValue();
  if (op == UnaryOp::kNot) {
    if (const bool* truth = operand.as<bool>()) return RuntimeValue(!*truth);
    return fail(type_error("NOT expects a boolean"));
  }
  if (const auto* number = operand.as<double>()) return RuntimeValue(-*number);
  if (const auto* number = operand.as<int64_t>()) {
    if (*number == std::numeric_limits<int64_t>::min()) return fail(integer_overflow());
    return RuntimeValue(-*number);
  }
  return fail(type_error(fmt::format("cannot negate {}", operand.debug_text())));
}

Result<RuntimeValue> apply_binary(BinOp op, const RuntimeValue& left, const RuntimeValue& right,
                                  const ExecContext& context) {
  switch (op) {
    case BinOp::kAnd:
    case BinOp::kOr:
    case BinOp::kXor: {
      const Truth a = TRY(as_truth(left));
      const Truth b = TRY(as_truth(right));
      return truth_value(combine(op, a, b));
    }
    case BinOp::kIn:
      return apply_in(left, right);
    default:
      break;
  }
  if (left.is_null() || right.is_null()) return RuntimeValue();

  const auto ordered = [&](auto matches) {
    const std::partial_ordering order = compare(left, right);
    return order == std::partial_ordering::unordered ? RuntimeValue()
                                                     : RuntimeValue(bool(matches(order)));
  };
  switch (op) {
    case BinOp::kLt:
      return ordered([](auto order) { return order < 0; });
    case BinOp::kLe:
      return ordered([](auto order) { return order <= 0; });
    case BinOp::kGt:
      return ordered([](auto order) { return order > 0; });
    case BinOp::kGe:
      return ordered([](auto order) { return order >= 0; });
    case BinOp::kStartsWith:
    case BinOp::kEndsWith:
    case BinOp::kContains:
      return apply_string_predicate(op, left, right, context);
    case BinOp::kEq:
      return RuntimeValue(values_equal(left, right));
    case BinOp::kNe:
      return RuntimeValue(!values_equal(left, right));
    case BinOp::kAdd:
      if (left.as<std::string>() || right.as<std::string>()) {
        std::string text = TRY(display_scalar(left));
        const std::string end = TRY(display_scalar(right));
        if (text.size() + end.size() > RuntimeValue::kMaxSize) {
          return fail(value_too_large());
        }
        text += end;
        return RuntimeValue(std::move(text));
      }
      break;
    default:
      break;
  }
  return apply_arithmetic(op, left, right);
}

Result<RuntimeValue> apply_index(const RuntimeValue& base, const RuntimeValue& index) {
  if (base.is_null() || index.is_null()) return RuntimeValue();
  const auto* place = index.as<int64_t>();
  if (base.list() && place) {
    const auto size = static_cast<int64_t>(base.list()->size());
    const int64_t from_start = *place < 0 ? *place + size : *place;
    if (from_start < 0 || from_start >= size) return RuntimeValue();
    return (*base.list())[from_start];
  }
  const auto* map = base.as<Value::Map>();
  const auto* key = index.as<std::string>();
  if (!map || !key) return fail(type_error("invalid index expression"));
  const Value* value = map->get(*key);
  return value ? RuntimeValue(*value) : RuntimeValue();
}

Result<RuntimeValue> apply_slice(const RuntimeValue& base, const RuntimeValue* from,
                                 const RuntimeValue* to) {
  if (base.is_null()) return RuntimeValue();
  if (!base.list()) {
    return fail(type_error(fmt::format("cannot slice {}", base.debug_text())));
  }
  const RuntimeValue::List& list = *base.list();
  const size_t begin = from ? TRY(slice_bound(*from, list.size())) : 0;
  const size_t end = to ? TRY(slice_bound(*to, list.size())) : list.size();
  if (begin >= end) return RuntimeValue(RuntimeValue::List());
  return RuntimeValue(RuntimeValue::List(list.begin() + begin, list.begin() + end));
}

std::optional<double> as_number(const RuntimeValue& value) {
  if (const auto* number = value.as<double>()) return *number;
  const std::optional<int64_t> exact = as_exact(value);
  return exact ? std::optional(static_cast<double>(*exact)) : std::nullopt;
}

bool values_equal(const RuntimeValue& a, const RuntimeValue& b) {
  if (a.scalar() && b.scalar()) {
    const std::optional<double> number = as_number(a);
    if (number) return number == as_number(b);
    return *a.scalar() == *b.scalar();
  }
  if (a.node() && b.node()) return (*a.node())->uuid == (*b.node())->uuid;
  if (a.edge() && b.edge()) return (*a.edge())->uuid == (*b.edge())->uuid;
  return a.list() && b.list() && std::ranges::equal(*a.list(), *b.list(), values_equal);
}

std::partial_ordering compare(const RuntimeValue& a, const RuntimeValue& b) {
  const auto* text_a = a.as<std::string>();
  const auto* text_b = b.as<std::string>();
  if (text_a && text_b) return *text_a <=> *text_b;
  const std::optional<double> number_a = as_number(a);
  const std::optional<double> number_b = as_number(b);
  if (number_a && number_b) return *number_a <=> *number_b;
  return std::partial_ordering::unordered;
}

Result<size_t> find_text(std::string_view text, std::string_view part, const ExecContext& context) {
  // `find` is the fastest for short texts, but takes quadratic time for some long ones.
  constexpr size_t kShort = 4 << 10;
  if (text.size() <= kShort) return text.find(part);
  const size_t step = std::max<size_t>(4 << 20, part.size());
  for (size_t at = 0; at + part.size() <= text.size(); at += step) {
    TRY(context.check_wanted());
    const size_t size = std::min(step + part.size(), text.size() - at);
    const void* const found = memmem(text.data() + at, size, part.data(), part.size());
    if (found) return static_cast<const char*>(found) - text.data();
  }
  return std::string_view::npos;
}

Result<std::string> display_scalar(const RuntimeValue& value) {
  if (const auto* text = value.as<std::string>()) return *text;
  if (const bool* truth = value.as<bool>()) return *truth ? "true" : "false";
  if (const auto* number = value.as<double>()) return plain_float(*number);
  if (const std::optional<int64_t> number = as_exact(value)) return std::to_string(*number);
  return fail(type_error(fmt::format("cannot render {} as text", value.debug_text())));
}

}  // namespace kelbrant::exec
