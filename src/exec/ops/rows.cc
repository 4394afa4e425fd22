// The operators that work on the rows of their input alone.

#include <algorithm>
#include <string>
#include <utility>

#include <fmt/core.h>

#include "exec/eval/expression.h"
#include "exec/key_index.h"
#include "exec/ops/operators.h"

namespace kelbrant::exec {
namespace {

class NoOpOp final : public Operator {
 public:
  void restart() override {}
  Result<bool> next(ExecContext&, Row&) override { return false; }
};

class FilterOp final : public Operator {
 public:
  FilterOp(OperatorPtr input, ExpressionPtr predicate)
      : input_(std::move(input)), predicate_(std::move(predicate)) {}

  void restart() override { input_->restart(); }

  Result<bool> next(ExecContext& context, Row& row) override {
    while (TRY(input_->next(context, row))) {
      if (TRY(holds(*predicate_, row, context))) return true;
    }
    return false;
  }

 private:
  const OperatorPtr input_;
  const ExpressionPtr predicate_;
};

class ProjectOp final : public Operator {
 public:
  ProjectOp(OperatorPtr input, std::vector<Column> columns, bool distinct)
      : input_(std::move(input)), columns_(std::move(columns)), distinct_(distinct) {}

  void restart() override {
    input_->restart();
    seen_.clear();
    kept_.clear();
  }

  Result<bool> next(ExecContext& context, Row& row) override {
    while (TRY(input_->next(context, row))) {
      TRY(eval_columns(columns_, row, context, row_memory_));
      if (!distinct_) return true;
      const Bytes key = key_of(row);
      if (!seen_.add(key).is_new) continue;
      TRY(kept_.add(context.memory, KeyIndex::memory_of(key)));
      return true;
    }
    return false;
  }

 private:
  Bytes key_of(const Row& row) const {
    Bytes key;
    for (const Column& column : columns_) {
      encode_key(row[column.slot], key);
      key.push_back('\xfe');
    }
    return key;
  }

  const OperatorPtr input_;
  const std::vector<Column> columns_;
  const bool distinct_;
  KeptMemory row_memory_;
  KeyIndex seen_;
  KeptMemory kept_;  // of the keys
};

class UnwindOp final : public Operator {
 public:
  UnwindOp(OperatorPtr input, ExpressionPtr list, Slot item)
      : input_(std::move(input)), list_(std::move(list)), item_(item) {}

  void restart() override {
    if (input_) input_->restart();
    started_ = false;
    items_ = RuntimeValue();
    kept_.clear();
    at_ = 0;
  }

  Result<bool> next(ExecContext& context, Row& row) override {
    TRY(context.check_wanted());
    while (!items_.list() || at_ == items_.list()->size()) {
      if (!TRY(next_input(context, row))) return false;
      at_ = 0;
      items_ = TRY(list_->eval(row, context));
      if (!items_.list() && !items_.is_null()) {
        return fail(type_error("UNWIND expects a list, got " + items_.debug_text()));
      }
      kept_.clear();
      if (!list_->find(row, context)) TRY(kept_.add(context.memory, items_.size()));
    }
    row[item_] = (*items_.list())[at_++];
    context.overlay.refresh(row[item_]);
    return true;
  }

 private:
  Result<bool> next_input(ExecContext& context, Row& row) {
    if (input_) return input_->next(context, row);
    return !std::exchange(started_, true);
  }

  const OperatorPtr input_;  // null: it runs once
  const ExpressionPtr list_;
  const Slot item_;
  bool started_ = false;
  RuntimeValue items_;  // the list in progress
  KeptMemory kept_;     // of the list, unless the row or a parameter has it
  size_t at_ = 0;
};

class OptionalOp final : public Operator {
 public:
  OptionalOp(OperatorPtr input, OperatorPtr pattern, std::vector<Slot> binds)
      : input_(std::move(input)), pattern_(std::move(pattern)), binds_(std::move(binds)) {}

  void restart() override {
    input_->restart();
    state_ = State::kNeedsInput;
  }

  Result<bool> next(ExecContext& context, Row& row) override {
    while (true) {
      if (state_ == State::kNeedsInput) {
        if (!TRY(input_->next(context, row))) return false;
        pattern_->restart();
        state_ = State::kUnmatched;
      }
      if (TRY(pattern_->next(context, row))) {
        state_ = State::kMatched;
        return true;
      }
      if (std::exchange(state_, State::kNeedsInput) == State::kUnmatched) {
        for (const Slot slot : binds_) row[slot] = RuntimeValue();
        return true;
      }
    }
  }

 private:
  enum class State : uint8_t { kNeedsInput, kUnmatched, kMatched };

  const OperatorPtr input_;
  const OperatorPtr pattern_;
  const std::vector<Slot> binds_;  // of the names that are new in the pattern
  State state_ = State::kNeedsInput;
};

// Nested loops: each operator runs anew for every row of the one before it. There may be thousands,
// which would overflow the stack if they were nested.
class ChainOp final : public Operator {
 public:
  explicit ChainOp(OperatorPtr first) { steps_.push_back(std::move(first)); }

  void add(OperatorPtr next) { steps_.push_back(std::move(next)); }

  void restart() override {
    steps_.front()->restart();
    current_ = 0;
  }

  Result<bool> next(ExecContext& context, Row& row) override {
    while (true) {
      TRY(context.check_wanted());
      if (TRY(steps_[current_]->next(context, row))) {
        if (current_ + 1 == steps_.size()) return true;
        steps_[++current_]->restart();
      } else {
        if (current_ == 0) return false;
        --current_;
      }
    }
  }

 private:
  std::vector<OperatorPtr> steps_;
  size_t current_ = 0;
};

class WriteOp final : public Operator {
 public:
  WriteOp(std::unique_ptr<WriteClause> clause, OperatorPtr input)
      : clause_(std::move(clause)), input_(std::move(input)) {}

  void restart() override {
    if (input_) input_->restart();
    has_run_ = false;
    rows_.clear();
    kept_.clear();
  }

  Result<bool> next(ExecContext& context, Row& row) override {
    if (!std::exchange(has_run_, true)) {
      if (!input_) rows_.push_back(row);
      while (input_ && TRY(input_->next(context, row))) {
        const Row* const before = rows_.empty() ? nullptr : &rows_.back();
        TRY(kept_.add(context.memory, memory_of(row, before)));
        rows_.push_back(row);
      }
      TRY(clause_->run(context, rows_));
      // The clause may have changed an element that other rows and names hold, too.
      for (Row& changed : rows_) {
        TRY(context.check_wanted());
        for (RuntimeValue& value : changed) context.overlay.refresh(value);
      }
      // From here on, later operators count the rows.
      kept_.clear();
      at_ = 0;
    }
    if (at_ == rows_.size()) return false;
    row = std::move(rows_[at_++]);
    return true;
  }

 private:
  const std::unique_ptr<WriteClause> clause_;
  const OperatorPtr input_;  // null: it runs once
  bool has_run_ = false;
  std::vector<Row> rows_;
  KeptMemory kept_;
  size_t at_ = 0;
};

class LimitOp final : public Operator {
 public:
  LimitOp(OperatorPtr input, const cypher::ast::Expr& count, Below below)
      : input_(std::move(input)), count_(count), below_(below) {}

  void restart() override {
    input_->restart();
    left_.reset();
  }

  Result<bool> next(ExecContext& context, Row& row) override {
    if (!left_) {
      // The first row runs all writes, which has to happen even with LIMIT 0.
      const bool has_row = below_ == Below::kWrites && TRY(input_->next(context, row));
      left_ = TRY(row_limit(count_, below_, context));
      if (below_ == Below::kWrites) {
        if (!has_row) left_ = 0;
        if (*left_ == 0) return false;
        --*left_;
        return true;
      }
    }
    if (*left_ == 0 || !TRY(input_->next(context, row))) return false;
    --*left_;
    return true;
  }

 private:
  const OperatorPtr input_;
  const cypher::ast::Expr& count_;
  const Below below_;
  std::optional<uint64_t> left_;
};

}  // namespace

OperatorPtr make(const plan::NoOp&, Slots&) { return std::make_unique<NoOpOp>(); }

OperatorPtr make(const plan::Filter& filter, OperatorPtr input, Slots& slots) {
  return std::make_unique<FilterOp>(std::move(input), compile(*filter.predicate, slots));
}

OperatorPtr make(const plan::Project& project, OperatorPtr input, Slots& slots) {
  std::vector<Column> columns;
  columns.reserve(project.items.size());
  for (const plan::ProjectItem& item : project.items) {
    columns.push_back({compile(*item.expr, slots), 0});
  }
  // Bound last, as no column sees another's name.
  for (size_t i = 0; i < columns.size(); ++i) columns[i].slot = slots.bind(project.items[i].name);
  return std::make_unique<ProjectOp>(std::move(input), std::move(columns), project.distinct);
}

OperatorPtr make(const plan::Unwind& unwind, OperatorPtr input, Slots& slots) {
  ExpressionPtr list = compile(*unwind.expr, slots);
  return std::make_unique<UnwindOp>(std::move(input), std::move(list), slots.bind(unwind.alias));
}

OperatorPtr make(const plan::Optional& optional, OperatorPtr input, OperatorPtr pattern,
                 Slots& slots) {
  std::vector<Slot> binds;
  for (const std::string_view name : optional.binds) {
    if (const std::optional<Slot> slot = slots.find(name)) binds.push_back(*slot);
  }
  return std::make_unique<OptionalOp>(std::move(input), std::move(pattern), std::move(binds));
}

OperatorPtr make_chain(OperatorPtr input, OperatorPtr next) {
  if (!dynamic_cast<ChainOp*>(input.get())) input = std::make_unique<ChainOp>(std::move(input));
  static_cast<ChainOp&>(*input).add(std::move(next));
  return input;
}

OperatorPtr make_write(std::unique_ptr<WriteClause> clause, OperatorPtr input) {
  return std::make_unique<WriteOp>(std::move(clause), std::move(input));
}

OperatorPtr make(const plan::Limit& limit, OperatorPtr input, Below below, Slots&) {
  return std::make_unique<LimitOp>(std::move(input), *limit.count, below);
}

Result<uint64_t> row_limit(const cypher::ast::Expr& count, Below below, ExecContext& context) {
  const RuntimeValue value = TRY(eval_constant(count, context));
  const auto* number = value.as<int64_t>();
  if (below == Below::kReads) {
    if (!number) return fail(type_error("LIMIT expects an integer"));
    return std::max<int64_t>(*number, 0);
  }
  if (!number || *number < 0) {
    const std::optional<Value> shown = value.to_value();
    return fail(
        type_error(fmt::format("LIMIT must be a non-negative integer, got {}",
                               shown ? fmt::format("Some({})", shown->debug_text()) : "None")));
  }
  return *number;
}

Result<std::optional<uint64_t>> top_k(const cypher::ast::Expr& count, Below below,
                                      ExecContext& context) {
  const bool is_number = TRY(eval_constant(count, context)).as<int64_t>();
  if (below == Below::kReads && !is_number) return std::nullopt;
  return TRY(row_limit(count, below, context));
}

}  // namespace kelbrant::exec
