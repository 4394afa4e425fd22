// What Cypher changes, as the cases of testdata/writes.txt say, on an engine over a real directory.

#include "base/testing/test.h"
#include "base/testing/text_cases.h"
#include "exec/testing/scripts.h"

namespace kelbrant::exec {
namespace {

TEST(Writes, ScriptsChangeTheGraph) {
  check_text_cases("src/exec/testdata/writes.txt", [](std::string_view input) {
    const TempDir dir;
    return answers(*must(Engine::open(dir.path())), input);
  });
}

}  // namespace
}  // namespace kelbrant::exec
