// The errors of the Raft groups. Their texts are fixed: callers pass them on to clients.

#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>

#include "base/result.h"
#include "raft/core/error.h"

namespace kelbrant::raft {

// The failure of a state machine or a transport, of which a group needs to know only the text.
struct Failure {
  std::string text;

  const std::string& message() const { return text; }
};

class Error {
 public:
  enum class Kind {
    kStorage,
    kRaft,
    kNotLeader,    // nothing was proposed
    kSteppedDown,  // the proposal may still be committed
    kConfChangeInFlight,
    kGroupNotHosted,
    kRejected,  // nothing was proposed
    kStopped,   // a proposal may still be committed
    kReadIndexTimeout,
  };

  explicit Error(Kind kind, std::string detail = {}) : kind_(kind), detail_(std::move(detail)) {}
  Error(const core::StorageError& error) : Error(Kind::kStorage, error.message()) {}
  Error(const core::RaftError& error);
  Error(Failure failure) : Error(Kind::kRaft, std::move(failure.text)) {}

  static Error storage(std::string text) { return Error(Kind::kStorage, std::move(text)); }
  static Error raft(std::string text) { return Error(Kind::kRaft, std::move(text)); }
  static Error rejected(std::string text) { return Error(Kind::kRejected, std::move(text)); }
  static Error group_not_hosted(uint32_t group) {
    return Error(Kind::kGroupNotHosted, std::to_string(group));
  }

  Kind kind() const { return kind_; }
  std::string message() const;
  const std::string& detail() const { return detail_; }

  // What it means for whoever has proposed a batch or asked for the newest state.
  operator kelbrant::Error() const;

 private:
  Kind kind_;
  std::string detail_;
};

template <typename T = void>
using Result = kelbrant::Result<T, Error>;

template <typename T = void>
using Outcome = kelbrant::Result<T, Failure>;

// The same result, with any error turned into the text "{what}: {the error's own}".
template <typename T, typename E>
Outcome<T> in_context(std::string_view what, kelbrant::Result<T, E> result) {
  if (!result) return fail(Failure{std::string(what) + ": " + result.error().message()});
  if constexpr (std::is_void_v<T>) {
    return {};
  } else {
    return std::move(*result);
  }
}

}  // namespace kelbrant::raft
