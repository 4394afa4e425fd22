// Makes the operator of each plan node. Internal to exec/; others call `build` (operator.h).
//
// Operators are made in the order of the statement: each looks its names up in `slots` as those
// before it have left them, and then binds its own.

#pragma once

#include "cypher/plan.h"
#include "exec/ops/operator.h"

namespace kelbrant::exec {

namespace plan = cypher::plan;

// The node whose rows this one takes; null if there is none.
const plan::Node* input_of(const plan::Node& node);

// scans.cc
OperatorPtr make(const plan::UuidSeek& seek, Slots& slots);
OperatorPtr make(const plan::EdgeUuidSeek& seek, Slots& slots);
OperatorPtr make(const plan::LabelScan& scan, Slots& slots);
OperatorPtr make(const plan::AllNodesScan& scan, Slots& slots);
OperatorPtr make(const plan::RangeIndexScan& scan, Slots& slots);
OperatorPtr make(const plan::ProcedureCall& call, Slots& slots);

// fulltext.cc
bool is_fulltext_search(const plan::ProcedureCall& call);
// A hidden name for what the statement's first full-text search has found, by which the answers of
// several shards are merged. No script can write it.
inline constexpr std::string_view kHitName = "`hit";
OperatorPtr make_fulltext_search(const plan::ProcedureCall& call, Slots& slots);

// vector_scans.cc
OperatorPtr make(const plan::CosineScan& scan, Slots& slots);
OperatorPtr make(const plan::HnswTopK& scan, Slots& slots);

// expand.cc
OperatorPtr make(const plan::Expand& expand, Slots& slots);

// rows.cc
OperatorPtr make(const plan::NoOp& no_op, Slots& slots);
OperatorPtr make(const plan::Filter& filter, OperatorPtr input, Slots& slots);
OperatorPtr make(const plan::Project& project, OperatorPtr input, Slots& slots);
// The input is null if the statement begins here.
OperatorPtr make(const plan::Unwind& unwind, OperatorPtr input, Slots& slots);
// `pattern` has been made from the plan's, and has bound its names.
OperatorPtr make(const plan::Optional& optional, OperatorPtr input, OperatorPtr pattern,
                 Slots& slots);
// Runs `next` for each row of `input`.
OperatorPtr make_chain(OperatorPtr input, OperatorPtr next);
OperatorPtr make_write(std::unique_ptr<WriteClause> clause, OperatorPtr input);

// Whether clauses below a LIMIT write: these run to their end, and a negative limit is an error.
enum class Below : bool { kReads, kWrites };
OperatorPtr make(const plan::Limit& limit, OperatorPtr input, Below below, Slots& slots);

// sort.cc
OperatorPtr make(const plan::Sort& sort, OperatorPtr input, Below below, Slots& slots);
// Tells the last operator of a statement that only these columns are read. If it is a sort, returns
// the slots of its sort keys.
std::vector<Slot> finish_with(Operator& op, const std::vector<Slot>& columns);

// aggregate.cc
OperatorPtr make(const plan::Aggregate& aggregate, OperatorPtr input, Slots& slots);

// How many rows a LIMIT lets through.
Result<uint64_t> row_limit(const cypher::ast::Expr& count, Below below, ExecContext& context);
// The same behind an ORDER BY. There, if nothing writes, all rows stay when the count is no
// integer.
Result<std::optional<uint64_t>> top_k(const cypher::ast::Expr& count, Below below,
                                      ExecContext& context);

}  // namespace kelbrant::exec
