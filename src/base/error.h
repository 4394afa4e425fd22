// The error of whatever reads or writes memory, from the disk up to the client. Wherever it is met,
// it answers three questions:
//
// - Is it certain that nothing was done? `may_be_done` says whether it is not.
// - What helps? The code: trying again, another node, or nothing but another request.
// - What does the caller read? `message`, with the gRPC status of the code (wire/status.h).
//
// Whoever raises an error gives it its fixed text.

#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>

namespace kelbrant {

class Error {
 public:
  enum Code : uint8_t {
    // The same request fails again, wherever it is sent.
    kInternal,
    kInvalidArgument,
    kFailedPrecondition,
    kAlreadyExists,
    kPermissionDenied,
    kResourceExhausted,  // it takes too much
    kRejected,           // every replica refuses to write this
    kDamaged,            // stored data cannot be understood
    kCancelled,          // nobody waits for the answer

    // It may succeed if it is repeated.
    kAborted,  // others have changed the same data meanwhile
    kCrowded,  // others have the memory that it needs
    kModel,    // a language model failed

    // This node cannot do it now.
    kStorage,      // its disk or its key-value engine failed
    kUnavailable,  // it knows no leader, or its store is being made anew
    kNotLeader,    // another node leads the shard
  };

  // `details` are an encoded record for the client, such as a `RoutingError`.
  Error(Code code, std::string message, std::string details = {})
      : code_(code), message_(std::move(message)), details_(std::move(details)) {}

  // Of a write that may be done nevertheless, now or later.
  static Error unclear(Code code, std::string message) {
    Error error(code, std::move(message));
    error.may_be_done_ = true;
    return error;
  }

  // Of a batch that every replica refuses. `answer`, a literal, is what they tell its proposer.
  static Error rejected(std::string message, std::string_view answer) {
    Error error(kRejected, std::move(message));
    error.answer_ = answer;
    return error;
  }

  // The same error, whose message begins with what was being done.
  Error within(std::string_view context) const {
    Error error = *this;
    error.message_ = std::string(context) + ": " + message_;
    return error;
  }

  Code code() const { return code_; }
  bool may_be_done() const { return may_be_done_; }
  const std::string& message() const { return message_; }
  const std::string& details() const { return details_; }
  std::string_view answer() const { return answer_.empty() ? message_ : answer_; }

  // Whether the request is without fault, and the shard's next leader may well carry it out.
  bool is_of_node() const { return code_ >= kStorage; }

 private:
  Code code_;
  bool may_be_done_ = false;
  std::string_view answer_;
  std::string message_;
  std::string details_;
};

}  // namespace kelbrant
