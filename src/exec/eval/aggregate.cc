#include "exec/eval/aggregate.h"

#include <algorithm>
#include <array>
#include <utility>

#include <fmt/core.h>

#include "exec/eval/compiler.h"
#include "exec/eval/operators.h"

namespace kelbrant::exec {
namespace {

namespace ast = cypher::ast;

constexpr std::array<std::string_view, 6> kNames = {"count", "sum", "avg", "min", "max", "collect"};

// Compiles the surroundings of aggregate calls: operators, lists and subscripts.
class ColumnCompiler final : public Compiler {
 public:
  ColumnCompiler(Slots& slots, const std::unordered_map<const ast::Expr*, Slot>& results,
                 const std::unordered_set<const ast::Expr*>& aggregating)
      : Compiler(slots), results_(results), aggregating_(aggregating) {}

  ExpressionPtr compile(const ast::Expr& expr) override {
    if (const auto result = results_.find(&expr); result != results_.end()) {
      return variable(result->second, {});
    }
    if (aggregating_.contains(&expr) && !may_surround(expr)) {
      return failure(unsupported("aggregate expression shape: " + ast::debug(expr)));
    }
    return Compiler::compile(expr);
  }

 private:
  static bool may_surround(const ast::Expr& expr) {
    return ast::as<ast::Unary>(expr) || ast::as<ast::Binary>(expr) || ast::as<ast::List>(expr) ||
           ast::as<ast::Index>(expr) || ast::as<ast::Slice>(expr);
  }

  const std::unordered_map<const ast::Expr*, Slot>& results_;
  const std::unordered_set<const ast::Expr*>& aggregating_;
};

bool is_star(const ast::FnCall& call) {
  const auto* ident = call.args.size() == 1 ? ast::as<ast::Ident>(*call.args[0]) : nullptr;
  return ident && ident->name == "*";
}

// Stands for the argument that a call lacks.
class MissingArgument final : public Expression {
 public:
  explicit MissingArgument(std::string_view function) : function_(function) {}

  Result<RuntimeValue> compute(Row&, ExecContext&) const override {
    return fail(type_error(fmt::format("{}() expects 1 argument, got 0", function_)));
  }

 private:
  const std::string_view function_;
};

}  // namespace

std::optional<AggregateFunction> aggregate_function(std::string_view name) {
  const auto found = std::ranges::find(kNames, name);
  if (found == kNames.end()) return std::nullopt;
  return static_cast<AggregateFunction>(found - kNames.begin());
}

Result<> Accumulator::add(AggregateFunction function, const RuntimeValue& value) {
  if (value.is_null()) return {};
  ++count_;
  switch (function) {
    case AggregateFunction::kCount:
      break;
    case AggregateFunction::kCollect:
      values().items.push_back(value);
      break;
    case AggregateFunction::kMin:
      if (count_ == 1 || compare(value, values().extreme) < 0) set_extreme(value);
      break;
    case AggregateFunction::kMax:
      if (count_ == 1 || compare(value, values().extreme) > 0) set_extreme(value);
      break;
    case AggregateFunction::kSum:
    case AggregateFunction::kAvg: {
      const bool is_sum = function == AggregateFunction::kSum;
      const std::optional<double> number = as_number(value);
      if (!number) {
        return fail(
            type_error(is_sum ? "sum() over non-numeric values" : "avg() over non-numeric values"));
      }
      total_ += *number;
      if (value.as<double>()) {
        has_float_ = true;
      } else if (is_sum) {
        const auto* integer = value.as<int64_t>();
        const int64_t exact = integer ? *integer : value.as<storage::Timestamp>()->us;
        if (__builtin_add_overflow(exact_total_, exact, &exact_total_)) {
          return fail(integer_overflow());
        }
      }
    }
  }
  return {};
}

bool Accumulator::is_new(const RuntimeValue& value) {
  Bytes key;
  encode_key(value, key);
  return values().seen.add(key).is_new;
}

RuntimeValue Accumulator::result(AggregateFunction function) {
  switch (function) {
    case AggregateFunction::kCount:
      return RuntimeValue(count_);
    case AggregateFunction::kSum:
      return has_float_ ? RuntimeValue(total_) : RuntimeValue(exact_total_);
    case AggregateFunction::kAvg:
      return count_ == 0 ? RuntimeValue() : RuntimeValue(total_ / static_cast<double>(count_));
    case AggregateFunction::kMin:
    case AggregateFunction::kMax:
      return std::move(values().extreme);
    case AggregateFunction::kCollect:
      return RuntimeValue(std::move(values().items));
  }
  fatal("an aggregate function is one of six");
}

bool Aggregates::add_calls(const ast::Expr& expr, Slots& slots) {
  const auto* call = ast::as<ast::FnCall>(expr);
  if (const auto function = call ? aggregate_function(call->name) : std::nullopt) {
    // A chained comparison, `a < count(*) < b`, has one call twice.
    if (results_.contains(&expr)) return true;
    ExpressionPtr argument;
    if (call->args.empty()) {
      argument = std::make_unique<MissingArgument>(call->name);
    } else if (function != AggregateFunction::kCount || !is_star(*call)) {
      argument = compile(*call->args[0], slots);
    }
    const Slot result = slots.add();
    calls_.push_back({*function, std::move(argument), call->distinct, result});
    results_.emplace(&expr, result);
    return true;
  }
  bool found = false;
  ast::for_each_child(expr, [&](const ast::Expr& child) { found |= add_calls(child, slots); });
  if (found) aggregating_.insert(&expr);
  return found;
}

ExpressionPtr Aggregates::compile_column(const ast::Expr& column, Slots& slots) const {
  return ColumnCompiler(slots, results_, aggregating_).compile(column);
}

Result<> Aggregates::add_row(State state, Row& row, ExecContext& context, KeptMemory& kept) const {
  for (size_t i = 0; i < calls_.size(); ++i) {
    const Call& call = calls_[i];
    if (!call.argument) {
      state[i].add_row();
      continue;
    }
    const RuntimeValue* value = call.argument->find(row, context);
    RuntimeValue computed;
    if (!value) {
      computed = TRY(call.argument->eval(row, context));
      value = &computed;
    }
    if (value->is_null() || (call.distinct && !state[i].is_new(*value))) continue;
    const uint64_t before = state[i].extreme_memory();
    TRY(state[i].add(call.function, *value));
    if (const uint64_t now = state[i].extreme_memory(); now != before) {
      TRY(kept.add(context.memory, now));
      kept.give_back(before);
    }
    if (call.distinct || call.function == AggregateFunction::kCollect) {
      TRY(kept.add(context.memory, value->memory()));
    }
  }
  return {};
}

void Aggregates::finish(State state, Row& row) const {
  for (size_t i = 0; i < calls_.size(); ++i) {
    row[calls_[i].result] = state[i].result(calls_[i].function);
  }
}

}  // namespace kelbrant::exec
