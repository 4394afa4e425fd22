// Errors are values. A function that can fail returns `Result<T, E>` with its module's own error
// type; each module shortens that to `Result<T>` in its own namespace. An error type has a
// `message()` that gives its fixed text, and converts implicitly from the errors it wraps, so that
// `TRY` can pass them on.
//
// A bug in this program is not reported as an error value: `INVARIANT` and `fatal` abort.

#pragma once

#include <expected>
#include <source_location>
#include <string_view>
#include <type_traits>
#include <utility>

namespace kelbrant {

template <typename T, typename E>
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
