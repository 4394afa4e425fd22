#include "base/testing/test.h"

#include <cstdlib>
#include <filesystem>
#include <thread>

#include "base/log.h"
#include "base/random.h"
#include "base/text/hex.h"

namespace kelbrant {

Bytes hex_bytes(std::string_view digits) {
  std::string packed(digits);
  std::erase(packed, ' ');
  std::optional<Bytes> bytes = from_hex(packed);
  INVARIANT(bytes.has_value(), "hex_bytes takes pairs of hexadecimal digits");
  return *std::move(bytes);
}

uint64_t test_seed(std::optional<uint64_t> usual) {
  const char* given = std::getenv("KELBRANT_TEST_SEED");
  const uint64_t seed = given ? std::strtoull(given, nullptr, 10) : usual ? *usual : fresh_seed();
  log_line("repeat this run with KELBRANT_TEST_SEED={}", seed);
  return seed;
}

bool eventually(FunctionRef<bool()> condition, std::chrono::milliseconds timeout) {
  const auto deadline = std::chrono::steady_clock::now() + timeout;
  while (!condition()) {
    if (std::chrono::steady_clock::now() > deadline) return false;
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  return true;
}

TempDir::TempDir() : path_(std::filesystem::temp_directory_path() / "kelbrant-test-XXXXXX") {
  INVARIANT(::mkdtemp(path_.data()) != nullptr, "a temporary directory can be created");
}

TempDir::~TempDir() {
  std::error_code ignored;
  std::filesystem::remove_all(path_, ignored);
}

}  // namespace kelbrant
