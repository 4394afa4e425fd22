#include <algorithm>
#include <utility>

#include "exec/eval/expression.h"
#include "exec/eval/operators.h"
#include "exec/ops/operators.h"
#include "exec/ops/order.h"

namespace kelbrant::exec {
namespace {

struct SortKey {
  Slot slot;  // where a row has the value
  bool descending;
  size_t place = slot;  // where a kept row has it
};

// Where the kind of a value stands in a column. Numbers and texts have an order of their own.
int rank(const RuntimeValue& value) {
  if (value.is_null()) return 6;
  if (value.as<std::string>()) return 2;
  if (const bool* truth = value.as<bool>()) return *truth ? 4 : 3;
  const std::optional<double> number = as_number(value);
  if (!number) return 5;
  return *number == *number ? 0 : 1;
}

class SortOp final : public Operator {
 public:
  SortOp(OperatorPtr input, std::vector<Column> columns, std::vector<SortKey> keys,
         const cypher::ast::Expr* top_k, Below below)
      : input_(std::move(input)),
        columns_(std::move(columns)),
        keys_(std::move(keys)),
        top_k_(top_k),
        below_(below) {}

  void restart() override {
    input_->restart();
    has_run_ = false;
    rows_.clear();
    kept_memory_.clear();
  }

  Result<bool> next(ExecContext& context, Row& row) override {
    if (!std::exchange(has_run_, true)) {
      TRY(sort_input(context, row));
      at_ = 0;
    }
    if (at_ == rows_.size()) return false;
    Row kept = std::move(rows_[at_++]);
    if (kept_.empty()) {
      row = std::move(kept);
    } else {
      for (size_t i = 0; i < kept.size(); ++i) row[kept_[i]] = std::move(kept[i]);
    }
    return true;
  }

  // Later operators read only these slots. Without this call, whole rows are kept, with all
  // records.
  void keep_only(std::vector<Slot> slots) {
    kept_ = std::move(slots);
    for (SortKey& key : keys_) {
      key.place = kept_.size();
      kept_.push_back(key.slot);
    }
  }

  std::vector<Slot> key_slots() const {
    std::vector<Slot> slots;
    for (const SortKey& key : keys_) slots.push_back(key.slot);
    return slots;
  }

 private:
  // Rows are cut whenever as many new ones as the limit have come, but not before this many.
  static constexpr size_t kMinTail = 1024;

  Result<> sort_input(ExecContext& context, Row& row) {
    if (top_k_) limit_ = TRY(top_k(*top_k_, below_, context));
    sorted_ = 0;
    while (TRY(input_->next(context, row))) {
      TRY(eval_columns(columns_, row, context, row_memory_));
      if (!is_among_first(row)) continue;
      rows_.push_back(kept_.empty() ? row : cells_of(row, kept_));
      const Row* const before = rows_.size() > 1 ? &rows_[rows_.size() - 2] : nullptr;
      TRY(kept_memory_.add(context.memory, memory_of(rows_.back(), before)));
      if (limit_ && rows_.size() - sorted_ >= std::max<size_t>(*limit_, kMinTail)) {
        TRY(sort_tail(context));
      }
    }
    TRY(sort_tail(context));
    // From here on, later operators count the rows.
    kept_memory_.clear();
    return {};
  }

  // False for a row that is surely beyond the limit.
  bool is_among_first(const Row& row) const {
    if (!limit_ || sorted_ < *limit_) return true;
    return sorted_ > 0 && before(row, &SortKey::slot, rows_[sorted_ - 1]);
  }

  // Merges the new rows into the sorted ones, and drops those beyond the limit: no later merge
  // could bring them back.
  Result<> sort_tail(const ExecContext& context) {
    // After a cancellation all rows compare as equal, so that the sort ends soon.
    const auto is_before = [&](const Row& a, const Row& b) {
      return !context.stop.stop_requested() && before(a, &SortKey::place, b);
    };
    merge_sort(rows_, sorted_, is_before);
    std::vector<Row> buffer;
    merge_runs(rows_, 0, sorted_, rows_.size(), is_before, buffer);
    if (limit_ && rows_.size() > *limit_) {
      // Assumes that all rows are equally large.
      const double cut = static_cast<double>(rows_.size() - *limit_);
      kept_memory_.give_back(kept_memory_.bytes() * (cut / static_cast<double>(rows_.size())));
      rows_.resize(*limit_);
    }
    sorted_ = rows_.size();
    return context.check_wanted();
  }

  // Whether `a` goes before the kept row `b`. `place` says where `a` has its keys.
  template <typename Place>
  bool before(const Row& a, Place SortKey::* place, const Row& b) const {
    for (const SortKey& key : keys_) {
      const std::weak_ordering order = cmp_key(a[key.*place], b[key.place], key.descending);
      if (order != 0) return order < 0;
    }
    return false;
  }

  const OperatorPtr input_;
  const std::vector<Column> columns_;  // of the keys
  std::vector<SortKey> keys_;
  std::vector<Slot> kept_;                // what the kept rows hold; all slots if there are none
  const cypher::ast::Expr* const top_k_;  // optional
  const Below below_;

  bool has_run_ = false;
  std::optional<uint64_t> limit_;
  std::vector<Row> rows_;
  KeptMemory kept_memory_;
  KeptMemory row_memory_;
  size_t sorted_ = 0;  // how many of them are a sorted run; the others came later
  size_t at_ = 0;
};

}  // namespace

std::weak_ordering cmp_key(const RuntimeValue& a, const RuntimeValue& b, bool descending) {
  std::partial_ordering order = compare(a, b);
  if (order == std::partial_ordering::unordered) order = rank(a) <=> rank(b);
  if (descending) order = 0 <=> order;
  if (order < 0) return std::weak_ordering::less;
  if (order > 0) return std::weak_ordering::greater;
  return std::weak_ordering::equivalent;
}

OperatorPtr make(const plan::Sort& sort, OperatorPtr input, Below below, Slots& slots) {
  std::vector<Column> columns;
  std::vector<SortKey> keys;
  for (const auto& [expr, descending] : sort.keys) {
    ExpressionPtr value = compile(*expr, slots);
    columns.push_back({std::move(value), slots.add()});
    keys.push_back({columns.back().slot, descending});
  }
  return std::make_unique<SortOp>(std::move(input), std::move(columns), std::move(keys), sort.top_k,
                                  below);
}

std::vector<Slot> finish_with(Operator& op, const std::vector<Slot>& columns) {
  auto* sort = dynamic_cast<SortOp*>(&op);
  if (!sort) return {};
  if (!columns.empty()) sort->keep_only(columns);
  return sort->key_slots();
}

}  // namespace kelbrant::exec
