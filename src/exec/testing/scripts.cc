#include "exec/testing/scripts.h"

#include <fmt/core.h>

#include "exec/outcome.h"
#include "exec/testing/graph_fixture.h"
#include "storage/uuid.h"

namespace kelbrant::exec {
namespace {

Params letters() {
  Params params;
  for (char letter = 'a'; letter <= 'z'; ++letter) {
    params.try_emplace(std::string(1, letter),
                       Value(storage::uuid_text(storage::numbered_uuid(letter))));
  }
  return params;
}

std::string answer(Engine& engine, std::string_view script, const ScriptOptions& options) {
  static const Params params = letters();
  const Result<ExecOutcome> outcome = engine.execute(script, params, options);
  if (!outcome) return outcome.error().message();
  const std::string answer = shown(Table{outcome->columns, outcome->rows});
  if (!answer.empty()) return answer;
  if (!outcome->summary) return "nothing";
  const StatementSummary& last = outcome->summary->statements.back();
  return fmt::format("{} rows, {} created, {} batches{}", last.rows_affected,
                     last.created_uuids.size(), outcome->summary->batches_applied,
                     last.matched_not_created ? ", matched" : "");
}

}  // namespace

std::string answers(Engine& engine, std::string_view scripts, const ScriptOptions& options) {
  std::string all;
  while (!scripts.empty()) {
    size_t end = scripts.find('\n');
    while (end != scripts.npos && end + 1 < scripts.size() && scripts[end + 1] == ' ') {
      end = scripts.find('\n', end + 1);
    }
    all += answer(engine, scripts.substr(0, end), options) + '\n';
    scripts.remove_prefix(end == scripts.npos ? scripts.size() : end + 1);
  }
  return all;
}

}  // namespace kelbrant::exec
