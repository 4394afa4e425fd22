#include "exec/eval/aggregate.h"

#include <utility>

#include "exec/ops/operators.h"

namespace kelbrant::exec {
namespace {

class AggregateOp final : public Operator {
 public:
  AggregateOp(OperatorPtr input, Aggregates aggregates, std::vector<Column> group,
              std::vector<Column> columns)
      : input_(std::move(input)),
        aggregates_(std::move(aggregates)),
        group_(std::move(group)),
        columns_(std::move(columns)) {}

  void restart() override {
    input_->restart();
    has_run_ = false;
    values_.clear();
    states_.clear();
    kept_.clear();
  }

  Result<bool> next(ExecContext& context, Row& row) override {
    if (!std::exchange(has_run_, true)) {
      TRY(read_input(context, row));
      // From here on, later operators count the results.
      kept_.clear();
      at_ = 0;
    }
    if (at_ == groups_) return false;
    for (size_t i = 0; i < group_.size(); ++i) {
      row[group_[i].slot] = std::move(values_[at_ * group_.size() + i]);
    }
    aggregates_.finish(state_of(at_), row);
    ++at_;
    TRY(eval_columns(columns_, row, context, row_memory_));
    return true;
  }

 private:
  Result<> read_input(ExecContext& context, Row& row) {
    // Without group columns there is one group, even if there are no rows.
    groups_ = 0;
    if (group_.empty()) add_group(row);
    KeyIndex keys;
    Bytes key;
    while (TRY(input_->next(context, row))) {
      size_t group = 0;
      if (!group_.empty()) {
        key.clear();
        TRY(eval_columns(group_, row, context, row_memory_));
        for (const Column& column : group_) {
          encode_key(row[column.slot], key);
          key.push_back('\xfe');
        }
        const KeyIndex::Place place = keys.add(key);
        if (place.is_new) {
          add_group(row);
          uint64_t bytes = KeyIndex::memory_of(key) + aggregates_.count() * sizeof(Accumulator);
          for (const Column& column : group_) bytes += row[column.slot].memory();
          TRY(kept_.add(context.memory, bytes));
        }
        group = place.index;
      }
      TRY(aggregates_.add_row(state_of(group), row, context, kept_));
    }
    return {};
  }

  void add_group(const Row& row) {
    ++groups_;
    for (const Column& column : group_) values_.push_back(row[column.slot]);
    states_.resize(groups_ * aggregates_.count());
  }

  Aggregates::State state_of(size_t group) {
    return Aggregates::State(states_).subspan(group * aggregates_.count(), aggregates_.count());
  }

  const OperatorPtr input_;
  const Aggregates aggregates_;
  const std::vector<Column> group_;    // evaluated for the rows that come in
  const std::vector<Column> columns_;  // for the results of the aggregates
  bool has_run_ = false;
  // The groups, in the order of their first rows: for each its values, and its accumulators.
  size_t groups_ = 0;
  std::vector<RuntimeValue> values_;
  std::vector<Accumulator> states_;
  KeptMemory kept_;
  KeptMemory row_memory_;
  size_t at_ = 0;
};

}  // namespace

OperatorPtr make(const plan::Aggregate& aggregate, OperatorPtr input, Slots& slots) {
  std::vector<Column> group;
  for (const plan::ProjectItem& item : aggregate.group) {
    group.push_back({compile(*item.expr, slots), 0});
  }
  Aggregates aggregates;
  for (const plan::AggregateItem& item : aggregate.aggs) aggregates.add(*item.expr, slots);

  // From here on, only the new columns are in scope, and they do not see each other's names.
  slots.forget_names();
  std::vector<Column> columns;
  for (const plan::AggregateItem& item : aggregate.aggs) {
    columns.push_back({aggregates.compile_column(*item.expr, slots), 0});
  }
  for (size_t i = 0; i < group.size(); ++i) group[i].slot = slots.bind(aggregate.group[i].name);
  for (size_t i = 0; i < columns.size(); ++i) columns[i].slot = slots.bind(aggregate.aggs[i].name);
  return std::make_unique<AggregateOp>(std::move(input), std::move(aggregates), std::move(group),
                                       std::move(columns));
}

}  // namespace kelbrant::exec
