// What Cypher changes, as the cases of testdata/writes.txt say.

#include "base/testing/fault_file_system.h"
#include "base/testing/test.h"
#include "base/testing/text_cases.h"
#include "exec/testing/scripts.h"

namespace kelbrant::exec {
namespace {

TEST(Writes, ScriptsChangeTheGraph) {
  check_text_cases("src/exec/testdata/writes.txt", [](std::string_view input) {
    FaultFileSystem disk(test_seed());
    return answers(*must(Engine::open("/shard", {}, disk)), input);
  });
}

}  // namespace
}  // namespace kelbrant::exec
