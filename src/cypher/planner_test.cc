#include "cypher/planner.h"

#include "base/testing/test.h"
#include "base/testing/text_cases.h"

namespace kelbrant::cypher {
namespace {

std::string plans_of(std::string_view text, VectorScans vector_scans) {
  const auto plan = plan_script(must(parse_script(text)), vector_scans);
  if (!plan) return "error: " + plan.error().message();
  std::string answer;
  for (const LogicalPlan& statement : (*plan)->statements()) {
    answer += statement.write ? "write: " : "read: ";
    answer += wrap_debug_text(debug(*statement.root)) + '\n';
  }
  return answer;
}

TEST(Planner, PlansStatements) {
  check_text_cases("src/cypher/testdata/plans.txt",
                   [](std::string_view text) { return plans_of(text, VectorScans::kOff); });
}

TEST(Planner, ScansVectorsOnlyWhereThatGivesTheSameRows) {
  check_text_cases("src/cypher/testdata/vector_scans.txt",
                   [](std::string_view text) -> std::string {
                     const std::string plans = plans_of(text, VectorScans::kExact);
                     return plans == plans_of(text, VectorScans::kOff) ? "unchanged" : plans;
                   });
}

}  // namespace
}  // namespace kelbrant::cypher
