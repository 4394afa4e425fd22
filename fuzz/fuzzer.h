// The entry points that libFuzzer calls. A fuzzer defines `run` and `write_seeds`.

#pragma once

#include <cstdlib>
#include <string>

#include "base/bytes.h"

namespace kelbrant {

// Must survive any input.
void run(ByteView input);

// Writes sound inputs to start from, each a file of the directory.
void write_seeds(const std::string& directory);

}  // namespace kelbrant

extern "C" int LLVMFuzzerInitialize(int*, char***) {
  if (const char* const directory = std::getenv("KELBRANT_FUZZ_SEEDS")) {
    kelbrant::write_seeds(directory);
    std::exit(0);
  }
  return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const char* data, size_t size) {
  kelbrant::run({data, size});
  return 0;
}
