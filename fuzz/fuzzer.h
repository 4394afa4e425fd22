// The interface of a fuzzer: each defines `run` and `write_seeds`.
//
//   KELBRANT_FUZZ_SEEDS=CORPUS NAME_fuzz   writes the first inputs into the directory
//   NAME_fuzz CORPUS                       searches on from what is there
//   NAME_fuzz INPUT                        repeats one
//
// The first byte of an input, its kind, selects the parser for the rest.

#pragma once

#include <cstdlib>
#include <string>

#include <fmt/format.h>

#include "base/bytes.h"
#include "base/files/file.h"
#include "base/function_ref.h"
#include "base/result.h"

namespace kelbrant {

// Parses one input. Must not crash on any, even of an unknown kind.
void run(char kind, ByteView input);

// Passes valid inputs to `write`, from which the fuzzer starts.
void write_seeds(FunctionRef<void(char kind, ByteView input)> write);

}  // namespace kelbrant

extern "C" int LLVMFuzzerInitialize(int*, char***) {
  using namespace kelbrant;
  const char* const directory = std::getenv("KELBRANT_FUZZ_SEEDS");
  if (!directory) return 0;
  int count = 0;
  write_seeds([&](char kind, ByteView input) {
    const auto file =
        FileSystem::real().open(fmt::format("{}/seed-{}", directory, count++), OpenMode::kReplace);
    INVARIANT(file && (*file)->write_at(0, std::string(1, kind).append(input)),
              "the directory can be written");
  });
  std::exit(0);
}

extern "C" int LLVMFuzzerTestOneInput(const char* data, size_t size) {
  if (size > 0) kelbrant::run(data[0], {data + 1, size - 1});
  return 0;
}
