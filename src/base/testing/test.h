// What nearly every test needs: GoogleTest, assertions on results, a directory and a seed.

#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <source_location>
#include <string>
#include <string_view>
#include <utility>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/bytes.h"
#include "base/function_ref.h"
#include "base/result.h"
#include "base/testing/sanitizer_cost.h"

#define ASSERT_OK(...) ASSERT_EQ(::kelbrant::error_text(__VA_ARGS__), ::kelbrant::kNoError)
#define EXPECT_OK(...) EXPECT_EQ(::kelbrant::error_text(__VA_ARGS__), ::kelbrant::kNoError)

namespace kelbrant {

inline constexpr std::string_view kNoError = "(no error)";

// The message of a failed result, to compare with the expected one; `kNoError` for a success.
template <typename T, typename E>
std::string error_text(const Result<T, E>& result) {
  return result ? std::string(kNoError) : std::string(result.error().message());
}

// The value of a result that the test cannot go on without; a failure ends the test program.
template <typename T, typename E>
T must(Result<T, E> result, std::source_location where = std::source_location::current()) {
  if (!result) fatal(result.error().message(), where);
  return detail::take_value(result);
}

// Bytes from hexadecimal digits; blanks between them are ignored.
Bytes hex_bytes(std::string_view digits);

// The seed in KELBRANT_TEST_SEED, or else the usual one, or a new one if there is none. It is
// printed, so that a failure can be repeated.
uint64_t test_seed(std::optional<uint64_t> usual = std::nullopt);

// Polls until the condition holds; false if it still does not after the timeout.
[[nodiscard]] bool eventually(
    FunctionRef<bool()> condition,
    std::chrono::milliseconds timeout = std::chrono::seconds(30 * kSanitizerCost));

// A new, empty directory, removed with all that is in it at the end of the scope.
class TempDir {
 public:
  TempDir();
  ~TempDir();
  TempDir(const TempDir&) = delete;
  TempDir& operator=(const TempDir&) = delete;

  const std::string& path() const { return path_; }
  std::string operator/(std::string_view name) const { return path_ + '/' + std::string(name); }

 private:
  std::string path_;
};

}  // namespace kelbrant
