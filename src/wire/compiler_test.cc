#include <filesystem>
#include <fstream>

#include "base/testing/child_process.h"
#include "base/testing/test.h"

namespace kelbrant::wire {
namespace {

// What protoc and the plugin, which is built beside this test, say about a schema.
Bytes compile(std::string_view declarations) {
  const TempDir dir;
  std::ofstream(dir / "t.proto") << "syntax = 'proto3'; package t;\n" << declarations;
  const auto plugin =
      std::filesystem::read_symlink("/proc/self/exe").replace_filename("protoc-gen-kelbrant");
  return run_program({"sh", "-c",
                      R"(cd "$1" && protoc --plugin="$2" --kelbrant_out=home=t=t=t:. t.proto 2>&1)",
                      "sh", dir.path(), plugin})
      .output;
}

TEST(Compiler, RefusesWhatItWouldGetWrong) {
  EXPECT_EQ(compile("message A { oneof o { B b = 1; } } message B { A a = 1; }"), "");
  const std::pair<const char*, const char*> cases[] = {
      {"message A { sint32 n = 1; }", "t.A.n: the type sint32 has no codec"},
      {"message A { map<fixed64, string> m = 1; }", "t.A.m: the type fixed64 has no codec"},
      {"message A { repeated int32 n = 1 [packed = false]; }", "always packed"},
      {"message A {\n// Secret: hide it.\nuint64 pin = 1; }", "only text and bytes can be secret"},
      {"message A { B b = 1; } message B { A a = 1; }", "only through a oneof"},
      {"message A {} service S { rpc M(stream A) returns (stream A); }", "only one side"},
  };
  for (const auto& [schema, complaint] : cases) {
    EXPECT_THAT(compile(schema), testing::HasSubstr(complaint));
  }
}

}  // namespace
}  // namespace kelbrant::wire
