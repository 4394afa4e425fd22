// Errors are values. A function that can fail returns `Result<T>`, whose error is an `Error`
// (error.h). A module whose callers need something else of an error has a type of its own, and
// shortens `Result<T, E>` to `Result<T>` in its namespace. Such a type has a `message()` that gives
// its fixed text, and converts implicitly to the error of those above, so that `TRY` can pass it
// on.
//
// A bug in this program is not reported as an error value: `INVARIANT` and `fatal` abort.

#pragma once

#include <expected>
#include <source_location>
#include <string_view>
#include <type_traits>
#include <utility>

#include "base/error.h"

namespace kelbrant {

template <typename T = void, typename E = Error>
using Result = std::expected<T, E>;

// The failure of any `Result` whose error type can be made from `error`: `return fail(...)`.
template <typename E>
[[nodiscard]] constexpr std::unexpected<std::decay_t<E>> fail(E&& error) {
  return std::unexpected<std::decay_t<E>>(std::forward<E>(error));
}

// Prints the message with the thread's name and the place, and aborts.
[[noreturn]] void fatal(std::string_view message,
                        std::source_location where = std::source_location::current());

namespace detail {

template <typename T, typename E>
constexpr T take_value(Result<T, E>& result) {
  if constexpr (!std::is_void_v<T>) return std::move(*result);
}

}  // namespace detail
}  // namespace kelbrant

// Yields the value of a `Result`, or returns its error from the enclosing function:
//
//   TRY(file.sync());
//   auto size = TRY(file.size());
#define TRY(...)                                              \
  ({                                                          \
    auto try_result = (__VA_ARGS__);                          \
    if (!try_result.has_value()) [[unlikely]]                 \
      return ::kelbrant::fail(std::move(try_result).error()); \
    ::kelbrant::detail::take_value(try_result);               \
  })

// Aborts, in every kind of build, unless the condition holds. The message names what was promised.
#define INVARIANT(condition, message) \
  do {                                \
    if (!(condition)) [[unlikely]]    \
      ::kelbrant::fatal(message);     \
  } while (false)
