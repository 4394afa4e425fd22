#include "exec/eval/expression.h"

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

#include <fmt/core.h>

#include "cypher/plan.h"
#include "exec/eval/aggregate.h"
#include "exec/eval/compiler.h"
#include "exec/eval/functions.h"
#include "exec/eval/operators.h"
#include "exec/eval/properties.h"
#include "exec/listed_names.h"

namespace kelbrant::exec {
namespace {

namespace ast = cypher::ast;

// Smaller values are not counted.
constexpr uint64_t kLargeValue = 64 << 10;

// Stops a list or map that becomes too large while it is being made.
class GrowingValue {
 public:
  explicit GrowingValue(ExecContext& context) : context_(context) {}

  Result<> add(const RuntimeValue& part) {
    size_ += part.size();
    if (size_ <= checked_) return {};
    if (size_ > RuntimeValue::kMaxSize) return fail(value_too_large());
    checked_ = std::min(2 * size_, RuntimeValue::kMaxSize);
    kept_.clear();
    return kept_.add(context_.memory, checked_);
  }

 private:
  ExecContext& context_;
  uint64_t size_ = 0;
  uint64_t checked_ = kLargeValue;
  KeptMemory kept_;  // parts that are made later may need as much again
};

// A value that is held while others are computed.
struct Computed {
  Result<const RuntimeValue*> set(RuntimeValue next, ExecContext& context) {
    value = std::move(next);
    kept.clear();
    TRY(keep_large(value, context, kept));
    return &value;
  }

  RuntimeValue value;
  KeptMemory kept;
};

// The operand where it is stored, or else evaluated into `computed`.
Result<const RuntimeValue*> operand(const Expression& expression, Row& row, ExecContext& context,
                                    Computed& computed) {
  if (const RuntimeValue* value = expression.find(row, context)) return value;
  return computed.set(TRY(expression.eval(row, context)), context);
}

class Constant final : public Expression {
 public:
  explicit Constant(RuntimeValue value) : value_(std::move(value)) {}

  Result<RuntimeValue> compute(Row&, ExecContext&) const override { return value_; }
  const RuntimeValue* find(const Row&, const ExecContext&) const override { return &value_; }

 private:
  const RuntimeValue value_;
};

class Failure final : public Expression {
 public:
  explicit Failure(Error error) : error_(std::move(error)) {}

  Result<RuntimeValue> compute(Row&, ExecContext&) const override { return fail(error_); }

 private:
  const Error error_;
};

class Parameter final : public Expression {
 public:
  explicit Parameter(std::string_view name) : name_(name) {}

  Result<RuntimeValue> compute(Row& row, ExecContext& context) const override {
    const RuntimeValue* value = find(row, context);
    if (!value) {
      return fail(Error(Error::kInternal, fmt::format("parameter ${} is not set", name_)));
    }
    return *value;
  }
  const RuntimeValue* find(const Row&, const ExecContext& context) const override {
    return context.param(name_);
  }

 private:
  const std::string_view name_;
};

class Variable final : public Expression {
 public:
  Variable(Slot slot, std::string_view name) : slot_(slot), name_(name) {}

  Result<RuntimeValue> compute(Row& row, ExecContext& context) const override {
    const RuntimeValue* value = find(row, context);
    if (!value) return fail(unbound_variable(name_));
    return *value;
  }
  const RuntimeValue* find(const Row& row, const ExecContext&) const override {
    const RuntimeValue& value = row[slot_];
    return value.kind() == RuntimeValue::Kind::kUnbound ? nullptr : &value;
  }

 private:
  const Slot slot_;
  const std::string_view name_;
};

class PropertyOf final : public Expression {
 public:
  PropertyOf(ExpressionPtr object, std::string_view key)
      : object_(std::move(object)), key_(key), vector_kind_(cypher::plan::vector_kind(key)) {}

  Result<RuntimeValue> compute(Row& row, ExecContext& context) const override {
    Computed computed;
    const RuntimeValue& object = *TRY(operand(*object_, row, context, computed));
    if (const NodeRef* node = object.node()) {
      if (vector_kind_) return load_embedding(context, *vector_kind_, (*node)->uuid);
      return node_property((*node)->record, key_);
    }
    if (const EdgeRef* edge = object.edge()) {
      if (vector_kind_) return load_embedding(context, *vector_kind_, (*edge)->uuid);
      return edge_property((*edge)->record, key_);
    }
    if (object.is_null()) return RuntimeValue();
    if (const auto* map = object.as<Value::Map>()) {
      const Value* value = map->get(key_);
      return value ? RuntimeValue(*value) : RuntimeValue();
    }
    return fail(
        type_error(fmt::format("cannot read property .{} of {}", key_, object.debug_text())));
  }

 private:
  const ExpressionPtr object_;
  const std::string_view key_;
  const std::optional<uint8_t> vector_kind_;
};

class Call final : public Expression {
 public:
  Call(const Function& function, std::vector<ExpressionPtr> arguments)
      : function_(function), arguments_(std::move(arguments)) {}

  Result<RuntimeValue> compute(Row& row, ExecContext& context) const override {
    return function_.call(Arguments(arguments_, row, context));
  }

 private:
  const Function& function_;
  const std::vector<ExpressionPtr> arguments_;
};

class UnaryOperation final : public Expression {
 public:
  UnaryOperation(ast::UnaryOp op, ExpressionPtr operand) : op_(op), operand_(std::move(operand)) {}

  Result<RuntimeValue> compute(Row& row, ExecContext& context) const override {
    Computed computed;
    return apply_unary(op_, *TRY(operand(*operand_, row, context, computed)));
  }

 private:
  const ast::UnaryOp op_;
  const ExpressionPtr operand_;
};

// a + b - c + …: there may be thousands of operators, so they are evaluated without recursion.
class BinaryOperations final : public Expression {
 public:
  struct Operation {
    ast::BinOp op;
    ExpressionPtr right;
  };

  BinaryOperations(ExpressionPtr first, std::vector<Operation> operations)
      : first_(std::move(first)), operations_(std::move(operations)) {}

  Result<RuntimeValue> compute(Row& row, ExecContext& context) const override {
    Computed result;
    const RuntimeValue* left = TRY(operand(*first_, row, context, result));
    for (const auto& [op, right] : operations_) {
      TRY(context.check_wanted());
      Computed computed;
      const RuntimeValue* const other = TRY(operand(*right, row, context, computed));
      left = TRY(result.set(TRY(apply_binary(op, *left, *other, context)), context));
    }
    return std::move(result.value);
  }

 private:
  const ExpressionPtr first_;
  const std::vector<Operation> operations_;
};

class NullTest final : public Expression {
 public:
  NullTest(ExpressionPtr operand, bool negated) : operand_(std::move(operand)), negated_(negated) {}

  Result<RuntimeValue> compute(Row& row, ExecContext& context) const override {
    Computed computed;
    const RuntimeValue& value = *TRY(operand(*operand_, row, context, computed));
    return RuntimeValue(value.is_null() != negated_);
  }

 private:
  const ExpressionPtr operand_;
  const bool negated_;
};

class LabelTest final : public Expression {
 public:
  LabelTest(ExpressionPtr operand, ast::Names labels)
      : operand_(std::move(operand)), labels_(labels) {}

  Result<RuntimeValue> compute(Row& row, ExecContext& context) const override {
    Computed computed;
    const RuntimeValue& value = *TRY(operand(*operand_, row, context, computed));
    if (value.is_null()) return RuntimeValue();
    if (!value.node()) {
      return fail(type_error("label check on non-node " + value.debug_text()));
    }
    const pb::NodeRecord& node = (*value.node())->record;
    return RuntimeValue(std::ranges::all_of(
        labels_.ids(context), [&](uint16_t label) { return graph::has_label(node, label); }));
  }

 private:
  const ExpressionPtr operand_;
  const ListedLabels labels_;
};

class ListOf final : public Expression {
 public:
  explicit ListOf(std::vector<ExpressionPtr> items) : items_(std::move(items)) {}

  Result<RuntimeValue> compute(Row& row, ExecContext& context) const override {
    RuntimeValue::List list;
    list.reserve(items_.size());
    GrowingValue growing(context);
    for (const ExpressionPtr& item : items_) {
      list.push_back(TRY(item->eval(row, context)));
      TRY(growing.add(list.back()));
    }
    return RuntimeValue(std::move(list));
  }

 private:
  const std::vector<ExpressionPtr> items_;
};

class Subscript final : public Expression {
 public:
  Subscript(ExpressionPtr base, ExpressionPtr index)
      : base_(std::move(base)), index_(std::move(index)) {}

  Result<RuntimeValue> compute(Row& row, ExecContext& context) const override {
    Computed computed_base;
    Computed computed_index;
    const RuntimeValue& base = *TRY(operand(*base_, row, context, computed_base));
    return apply_index(base, *TRY(operand(*index_, row, context, computed_index)));
  }

 private:
  const ExpressionPtr base_;
  const ExpressionPtr index_;
};

class SliceOf final : public Expression {
 public:
  SliceOf(ExpressionPtr base, ExpressionPtr from, ExpressionPtr to)
      : base_(std::move(base)), from_(std::move(from)), to_(std::move(to)) {}

  Result<RuntimeValue> compute(Row& row, ExecContext& context) const override {
    Computed computed;
    const RuntimeValue base = *TRY(operand(*base_, row, context, computed));
    const RuntimeValue from = from_ ? TRY(from_->eval(row, context)) : RuntimeValue();
    const RuntimeValue to = to_ ? TRY(to_->eval(row, context)) : RuntimeValue();
    return apply_slice(base, from_ ? &from : nullptr, to_ ? &to : nullptr);
  }

 private:
  const ExpressionPtr base_;
  const ExpressionPtr from_;  // null if not written
  const ExpressionPtr to_;    // likewise
};

class Comprehension final : public Expression {
 public:
  Comprehension(Slot variable, ExpressionPtr source, ExpressionPtr filter, ExpressionPtr map)
      : variable_(variable),
        source_(std::move(source)),
        filter_(std::move(filter)),
        map_(std::move(map)) {}

  Result<RuntimeValue> compute(Row& row, ExecContext& context) const override {
    Computed computed;
    const RuntimeValue source = *TRY(operand(*source_, row, context, computed));
    if (source.is_null()) return RuntimeValue();
    if (!source.list()) {
      return fail(type_error("list comprehension over non-list " + source.debug_text()));
    }
    RuntimeValue::List list;
    GrowingValue growing(context);
    for (const RuntimeValue& item : *source.list()) {
      TRY(context.check_wanted());
      row[variable_] = item;
      if (filter_ && !TRY(holds(*filter_, row, context))) continue;
      list.push_back(map_ ? TRY(map_->eval(row, context)) : item);
      TRY(growing.add(list.back()));
    }
    row[variable_] = RuntimeValue();
    return RuntimeValue(std::move(list));
  }

 private:
  const Slot variable_;
  const ExpressionPtr source_;
  const ExpressionPtr filter_;  // optional
  const ExpressionPtr map_;     // optional
};

class MapOf final : public Expression {
 public:
  struct Entry {
    std::string_view key;
    ExpressionPtr value;
  };

  explicit MapOf(std::vector<Entry> entries) : entries_(std::move(entries)) {}

  Result<RuntimeValue> compute(Row& row, ExecContext& context) const override {
    std::vector<Value::Map::value_type> entries;
    entries.reserve(entries_.size());
    GrowingValue growing(context);
    for (const auto& [key, expression] : entries_) {
      const RuntimeValue entry = TRY(expression->eval(row, context));
      // Content that lists share is copied here.
      TRY(growing.add(entry));
      std::optional<Value> value = entry.to_value();
      if (!value) return fail(type_error("map value must be a scalar"));
      entries.emplace_back(key, *std::move(value));
    }
    return RuntimeValue(Value(Value::Map(std::move(entries))));
  }

 private:
  const std::vector<Entry> entries_;
};

RuntimeValue literal_value(std::monostate) { return RuntimeValue(); }
RuntimeValue literal_value(std::string_view text) { return RuntimeValue(std::string(text)); }
template <typename T>
RuntimeValue literal_value(T value) {
  return RuntimeValue(value);
}

}  // namespace

ExpressionPtr Compiler::compile(const ast::Expr& expr) {
  return std::visit([this](const auto& node) { return make(node); }, expr.node);
}

ExpressionPtr Compiler::variable(Slot slot, std::string_view name) {
  return std::make_unique<Variable>(slot, name);
}

ExpressionPtr Compiler::failure(Error error) { return std::make_unique<Failure>(std::move(error)); }

std::vector<ExpressionPtr> Compiler::all(ast::Exprs exprs) {
  std::vector<ExpressionPtr> compiled;
  compiled.reserve(exprs.size());
  for (const ast::Expr* expr : exprs) compiled.push_back(compile(*expr));
  return compiled;
}

ExpressionPtr Compiler::make(const ast::Literal& literal) {
  return std::make_unique<Constant>(
      std::visit([](auto value) { return literal_value(value); }, literal.value));
}

ExpressionPtr Compiler::make(const ast::Param& param) {
  return std::make_unique<Parameter>(param.name);
}

ExpressionPtr Compiler::make(const ast::Ident& ident) {
  const std::optional<Slot> slot = slots_.find(ident.name);
  return slot ? variable(*slot, ident.name) : failure(unbound_variable(ident.name));
}

ExpressionPtr Compiler::make(const ast::Property& property) {
  return std::make_unique<PropertyOf>(compile(*property.object), property.key);
}

ExpressionPtr Compiler::make(const ast::FnCall& call) {
  if (aggregate_function(call.name)) {
    return failure({Error::kInternal, "aggregate function used outside an aggregation context"});
  }
  const Function* function = find_function(call.name);
  if (!function) {
    return failure({Error::kInternal, fmt::format("unknown function {}()", call.name)});
  }
  if (call.args.size() < function->min_arguments) {
    return failure(type_error(
        fmt::format("{}() expects {} argument{}, got {}", call.name, function->min_arguments,
                    function->min_arguments == 1 ? "" : "s", call.args.size())));
  }
  return std::make_unique<Call>(*function, all(call.args));
}

ExpressionPtr Compiler::make(const ast::Unary& unary) {
  return std::make_unique<UnaryOperation>(unary.op, compile(*unary.operand));
}

ExpressionPtr Compiler::make(const ast::Binary& binary) {
  std::vector<const ast::Binary*> chain = {&binary};
  while (const auto* left = ast::as<ast::Binary>(*chain.back()->left)) chain.push_back(left);
  ExpressionPtr first = compile(*chain.back()->left);
  std::vector<BinaryOperations::Operation> operations;
  operations.reserve(chain.size());
  for (; !chain.empty(); chain.pop_back()) {
    operations.push_back({chain.back()->op, compile(*chain.back()->right)});
  }
  return std::make_unique<BinaryOperations>(std::move(first), std::move(operations));
}

ExpressionPtr Compiler::make(const ast::IsNull& test) {
  return std::make_unique<NullTest>(compile(*test.operand), test.negated);
}

ExpressionPtr Compiler::make(const ast::LabelCheck& check) {
  return std::make_unique<LabelTest>(compile(*check.operand), check.labels);
}

ExpressionPtr Compiler::make(const ast::List& list) {
  return std::make_unique<ListOf>(all(list.items));
}

ExpressionPtr Compiler::make(const ast::Index& index) {
  ExpressionPtr base = compile(*index.base);
  return std::make_unique<Subscript>(std::move(base), compile(*index.index));
}

ExpressionPtr Compiler::make(const ast::Slice& slice) {
  ExpressionPtr base = compile(*slice.base);
  ExpressionPtr from = optional(slice.from);
  return std::make_unique<SliceOf>(std::move(base), std::move(from), optional(slice.to));
}

ExpressionPtr Compiler::make(const ast::ListComprehension& comprehension) {
  ExpressionPtr source = compile(*comprehension.source);
  const std::optional<Slot> outer = slots_.find(comprehension.var);
  const Slot variable = slots_.bind(comprehension.var);
  ExpressionPtr filter = optional(comprehension.filter);
  ExpressionPtr map = optional(comprehension.map);
  slots_.restore(comprehension.var, outer);
  return std::make_unique<Comprehension>(variable, std::move(source), std::move(filter),
                                         std::move(map));
}

ExpressionPtr Compiler::make(const ast::Map& map) {
  std::vector<MapOf::Entry> entries;
  entries.reserve(map.entries.size());
  for (const auto& [key, value] : map.entries) entries.push_back({key, compile(*value)});
  return std::make_unique<MapOf>(std::move(entries));
}

ExpressionPtr compile(const ast::Expr& expr, Slots& slots) { return Compiler(slots).compile(expr); }

Result<bool> holds(const Expression& predicate, Row& row, ExecContext& context) {
  Computed computed;
  const bool* truth = TRY(operand(predicate, row, context, computed))->as<bool>();
  return truth && *truth;
}

Result<RuntimeValue> eval_column(const Expression& column, Row& row, ExecContext& context) {
  RuntimeValue value = TRY(column.eval(row, context));
  if (value.depth() > RuntimeValue::kMaxDepth) {
    return fail(type_error(
        fmt::format("a value nests more than {} lists and maps", RuntimeValue::kMaxDepth)));
  }
  if (value.size() > RuntimeValue::kMaxSize) return fail(value_too_large());
  return value;
}

Result<> keep_large(const RuntimeValue& value, ExecContext& context, KeptMemory& kept) {
  const uint64_t size = value.size();
  return size <= kLargeValue ? Result<>() : kept.add(context.memory, size);
}

Result<> eval_columns(const std::vector<Column>& columns, Row& row, ExecContext& context,
                      KeptMemory& kept) {
  kept.clear();
  uint64_t size = 0;
  uint64_t uncounted = 0;
  for (const auto& [value, slot] : columns) {
    row[slot] = TRY(eval_column(*value, row, context));
    const uint64_t bytes = row[slot].size();
    size += bytes;
    if (size > RuntimeValue::kMaxSize) return fail(type_error("a row takes more than 256 MiB"));
    // A large value that only gets another name is shared and takes no memory.
    const RuntimeValue* const source = value->find(row, context);
    if (source && row[slot].shares_content_with(*source)) continue;
    uncounted += bytes;
    if (uncounted > kLargeValue) TRY(kept.add(context.memory, std::exchange(uncounted, 0)));
  }
  return {};
}

Result<RuntimeValue> eval_constant(const ast::Expr& expr, ExecContext& context) {
  Slots slots;
  const ExpressionPtr expression = compile(expr, slots);
  Row row = slots.new_row();
  return expression->eval(row, context);
}

}  // namespace kelbrant::exec
