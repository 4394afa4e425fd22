#include <algorithm>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "exec/eval/expression.h"
#include "exec/write/clauses.h"

namespace kelbrant::exec {
namespace {

namespace plan = cypher::plan;

// CALL (names) { … } IN TRANSACTIONS OF n ROWS. No rows come out of it.
class ChunkedSubqueryClause final : public WriteClause {
 public:
  // The body has names of its own; of those outside it sees only the ones that it lists.
  static Result<WriteClausePtr> make(const plan::ChunkedSubquery& call, Slots& outside,
                                     WriteRun& run) {
    auto clause = std::make_unique<ChunkedSubqueryClause>(*call.batch_size, run);
    for (const std::string_view name : call.scope_vars) {
      if (const auto slot = outside.find(name)) {
        clause->imports_.emplace_back(*slot, clause->slots_.bind(name));
      }
    }
    if (call.body) {
      const auto write = [&](const plan::Node& node, Slots& slots) {
        return make_write_clause(node, slots, run);
      };
      const WriteClauses writes = write;
      clause->body_ = TRY(build(*call.body, clause->slots_, &writes));
    }
    return clause;
  }

  ChunkedSubqueryClause(const cypher::ast::Expr& batch_size, WriteRun& run)
      : run_(run), batch_size_(batch_size) {}

  Result<> run(ExecContext& context, std::vector<Row>& rows) override {
    const RuntimeValue size = TRY(eval_constant(batch_size_, context));
    const auto* number = size.as<int64_t>();
    if (!number || *number <= 0) {
      return fail(ExecError::type("IN TRANSACTIONS OF batch size must be a positive integer"));
    }
    for (std::span<const Row> left = rows; !left.empty();) {
      const size_t count = std::min<uint64_t>(*number, left.size());
      TRY(run_.commit_chunk([&] { return run_body(context, left.first(count)); }));
      left = left.subspan(count);
    }
    rows.clear();
    return {};
  }

 private:
  Result<> run_body(ExecContext& context, std::span<const Row> rows) {
    if (!body_) return {};
    for (const Row& row : rows) {
      Row inner = slots_.new_row();
      for (const auto& [from, to] : imports_) inner[to] = row[from];
      body_->restart();
      while (TRY(body_->next(context, inner))) {
      }
    }
    return {};
  }

  WriteRun& run_;
  const cypher::ast::Expr& batch_size_;
  Slots slots_;
  std::vector<std::pair<Slot, Slot>> imports_;
  OperatorPtr body_;  // null if it is empty
};

}  // namespace

Result<WriteClausePtr> make_clause(const plan::ChunkedSubquery& call, Slots& slots, WriteRun& run) {
  return ChunkedSubqueryClause::make(call, slots, run);
}

}  // namespace kelbrant::exec
