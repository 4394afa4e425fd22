#include "exec/eval/aggregate.h"

#include <utility>

#include "exec/ops/operators.h"

namespace kelbrant::exec {
namespace {

struct Column {
  ExpressionPtr value;
  Slot slot;
};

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
    groups_.clear();
  }

  Result<bool> next(ExecContext& context, Row& row) override {
    if (!std::exchange(has_run_, true)) {
      TRY(read_input(context, row));
      at_ = 0;
    }
    if (at_ == groups_.size()) return false;
    Group group = std::move(groups_[at_++]);
    for (size_t i = 0; i < group_.size(); ++i) row[group_[i].slot] = std::move(group.values[i]);
    aggregates_.finish(group.state, row);
    for (const auto& [value, slot] : columns_) row[slot] = TRY(value->eval(row, context));
    return true;
  }

 private:
  // In the order of their first rows.
  struct Group {
    std::vector<RuntimeValue> values;
    Aggregates::State state;
  };

  Result<> read_input(ExecContext& context, Row& row) {
    // Without group columns there is one group, also of no rows.
    if (group_.empty()) groups_.push_back({{}, aggregates_.new_state()});
    std::unordered_map<Bytes, size_t> places;
    Bytes key;
    while (TRY(input_->next(context, row))) {
      size_t place = 0;
      if (!group_.empty()) {
        key.clear();
        for (const auto& [value, slot] : group_) {
          row[slot] = TRY(value->eval(row, context));
          encode_key(row[slot], key);
          key.push_back('\xfe');
        }
        const auto [found, is_new] = places.try_emplace(key, groups_.size());
        place = found->second;
        if (is_new) groups_.push_back(new_group(row));
      }
      TRY(aggregates_.add_row(groups_[place].state, row, context));
    }
    return {};
  }

  Group new_group(const Row& row) const {
    Group group{{}, aggregates_.new_state()};
    group.values.reserve(group_.size());
    for (const Column& column : group_) group.values.push_back(row[column.slot]);
    return group;
  }

  const OperatorPtr input_;
  const Aggregates aggregates_;
  const std::vector<Column> group_;    // evaluated for the rows that come in
  const std::vector<Column> columns_;  // for the results of the aggregates
  bool has_run_ = false;
  std::vector<Group> groups_;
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

  // From here on the rows hold nothing but the new columns, and those do not see each other.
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
