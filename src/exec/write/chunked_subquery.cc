#include <algorithm>
#include <span>
#include <utility>
#include <vector>

#include "exec/eval/expression.h"
#include "exec/write/clauses.h"

namespace kelbrant::exec {
namespace {

namespace plan = cypher::plan;

// CALL (names) { … } IN TRANSACTIONS OF n ROWS. The body sees all names, and no rows come out of
// it.
class ChunkedSubqueryClause final : public WriteClause {
 public:
  ChunkedSubqueryClause(const cypher::ast::Expr& batch_size, size_t outer_slots, OperatorPtr body,
                        WriteRun& run)
      : run_(run), batch_size_(batch_size), outer_slots_(outer_slots), body_(std::move(body)) {}

  Result<> run(ExecContext& context, std::vector<Row>& rows) override {
    const RuntimeValue size = TRY(eval_constant(batch_size_, context));
    const auto* number = size.as<int64_t>();
    if (!number || *number <= 0) {
      return fail(type_error("IN TRANSACTIONS OF batch size must be a positive integer"));
    }
    const uint64_t call = run_.new_call();
    for (std::span<Row> left = rows; !left.empty();) {
      const size_t count = std::min<uint64_t>(*number, left.size());
      const std::span<Row> chunk = left.first(count);
      TRY(run_.commit_chunk(digest_of(call, chunk), [&] { return run_body(context, chunk); }));
      left = left.subspan(count);
    }
    rows.clear();
    return {};
  }

 private:
  // Identifies a chunk if the request is repeated. Elements count by their uuids.
  Blake3Digest digest_of(uint64_t call, std::span<const Row> rows) const {
    Blake3 hash;
    Bytes key;
    append_le(key, call);
    for (const Row& row : rows) {
      for (size_t slot = 0; slot < outer_slots_; ++slot) encode_key(row[slot], key);
      hash.update(key);
      key.clear();
    }
    return hash.finalize();
  }

  Result<> run_body(ExecContext& context, std::span<Row> rows) {
    if (!body_) return {};
    for (Row& row : rows) {
      if (!TRY(run_.refresh(std::span(row).first(outer_slots_)))) continue;
      body_->restart();
      while (TRY(body_->next(context, row))) {
      }
      // Otherwise the row would keep what it has created, and the commit would have to copy that.
      std::fill(row.begin() + outer_slots_, row.end(), RuntimeValue());
    }
    return {};
  }

  WriteRun& run_;
  const cypher::ast::Expr& batch_size_;
  const size_t outer_slots_;  // the first ones of a row: the others belong to the body
  const OperatorPtr body_;    // null if it is empty
};

}  // namespace

Result<WriteClausePtr> make_clause(const plan::ChunkedSubquery& call, Slots& slots, WriteRun& run) {
  const size_t outer_slots = slots.count();
  OperatorPtr body;
  if (call.body) {
    const auto write = [&](const plan::Node& node, Slots& inner) {
      return make_write_clause(node, inner, run);
    };
    const WriteClauses writes = write;
    body = TRY(build(*call.body, slots, &writes));
  }
  return std::make_unique<ChunkedSubqueryClause>(*call.batch_size, outer_slots, std::move(body),
                                                 run);
}

}  // namespace kelbrant::exec
