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

class DodError {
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

  explicit DodError(Kind kind, std::string detail = {}) : kind_(kind), detail_(std::move(detail)) {}
  DodError(const core::StorageError& error) : DodError(Kind::kStorage, error.message()) {}
  DodError(const core::RaftError& error);
  DodError(Failure failure) : DodError(Kind::kRaft, std::move(failure.text)) {}

  static DodError storage(std::string text) { return DodError(Kind::kStorage, std::move(text)); }
  static DodError raft(std::string text) { return DodError(Kind::kRaft, std::move(text)); }
  static DodError rejected(std::string text) { return DodError(Kind::kRejected, std::move(text)); }
  static DodError group_not_hosted(uint32_t group) {
    return DodError(Kind::kGroupNotHosted, std::to_string(group));
  }

  Kind kind() const { return kind_; }
  std::string message() const;

 private:
  Kind kind_;
  std::string detail_;
};

template <typename T = void>
using Result = kelbrant::Result<T, DodError>;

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
