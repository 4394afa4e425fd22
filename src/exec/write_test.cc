// What Cypher changes, as the cases of testdata/writes.txt say, and the examples of docs/cypher.md.

#include "base/testing/fault_file_system.h"
#include "base/testing/test.h"
#include "base/testing/text_cases.h"
#include "exec/testing/graph_fixture.h"
#include "exec/testing/scripts.h"

namespace kelbrant::exec {
namespace {

// The examples build on one another.
TEST(Documentation, TheExamplesGiveWhatIsPrintedUnderThem) {
  const TempDir dir;
  const auto engine = must(Engine::open(dir.path()));
  check_text_cases("docs/cypher.md", [&](std::string_view script) -> std::string {
    const EngineResult<ExecOutcome> outcome = engine->execute(script);
    if (!outcome) return outcome.error().message();
    return outcome->columns.empty() ? "done" : shown(Table{outcome->columns, outcome->rows});
  });
}

TEST(Writes, ScriptsChangeTheGraph) {
  check_text_cases("src/exec/testdata/writes.txt", [](std::string_view input) {
    FaultFileSystem disk(test_seed());
    return answers(*must(Engine::open("/shard", {}, disk)), input);
  });
}

TEST(Fulltext, ScriptsSearchByWords) {
  check_text_cases("src/exec/testdata/fulltext.txt", [](std::string_view input) {
    FaultFileSystem disk(test_seed());
    return answers(*must(Engine::open("/shard", {}, disk)), input);
  });
}

}  // namespace
}  // namespace kelbrant::exec
