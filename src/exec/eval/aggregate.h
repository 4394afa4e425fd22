// Aggregate functions, such as count() and collect(). The values stream through an accumulator, so
// that a group need not keep its rows.

#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "exec/eval/expression.h"
#include "exec/key_index.h"

namespace kelbrant::exec {

enum class AggregateFunction : uint8_t { kCount, kSum, kAvg, kMin, kMax, kCollect };

// By its exact name, in lower case.
std::optional<AggregateFunction> aggregate_function(std::string_view name);

class Accumulator {
 public:
  // Nulls do not count.
  Result<> add(AggregateFunction function, const RuntimeValue& value);
  // For DISTINCT: whether the value comes for the first time.
  bool is_new(const RuntimeValue& value);
  // A row, for `count(*)`.
  void add_row() { ++count_; }
  // Of the least or greatest value so far.
  uint64_t extreme_memory() const { return values_ ? values_->extreme_memory : 0; }

  // Of all values so far. Call it once: it moves them out.
  RuntimeValue result(AggregateFunction function);

 private:
  // Made on demand: there may be many groups, and most only count or add up.
  struct Values {
    RuntimeValue extreme;
    uint64_t extreme_memory = 0;
    RuntimeValue::List items;
    KeyIndex seen;
  };
  Values& values() {
    if (!values_) values_ = std::make_unique<Values>();
    return *values_;
  }

  void set_extreme(const RuntimeValue& value) {
    values().extreme = value;
    values().extreme_memory = value.memory();
  }

  int64_t count_ = 0;
  int64_t exact_total_ = 0;
  double total_ = 0;
  bool has_float_ = false;
  std::unique_ptr<Values> values_;
};

// The aggregate functions within the columns of one aggregation.
class Aggregates {
 public:
  // Collects the aggregate calls in a column, while the names of the input rows are in scope.
  void add(const cypher::ast::Expr& column, Slots& slots) { add_calls(column, slots); }

  // Compiles what surrounds the calls. It reads their results, and no variable of the input rows.
  ExpressionPtr compile_column(const cypher::ast::Expr& column, Slots& slots) const;

  // How many accumulators each group has, one for each call.
  size_t count() const { return calls_.size(); }
  using State = std::span<Accumulator>;

  Result<> add_row(State state, Row& row, ExecContext& context, KeptMemory& kept) const;
  // Puts the results into the slots that the columns read.
  void finish(State state, Row& row) const;

 private:
  struct Call {
    AggregateFunction function;
    ExpressionPtr argument;  // null for `count(*)`
    bool distinct;
    Slot result;
  };

  // Returns whether there was a call.
  bool add_calls(const cypher::ast::Expr& expr, Slots& slots);

  std::vector<Call> calls_;
  // By the call's expression.
  std::unordered_map<const cypher::ast::Expr*, Slot> results_;
  // Every expression with a call inside.
  std::unordered_set<const cypher::ast::Expr*> aggregating_;
};

}  // namespace kelbrant::exec
