// What a token allows or asks for: a path such as "/memory/write". Whoever may do something may do
// everything below it.

#pragma once

#include <string>
#include <string_view>

#include "base/result.h"

namespace kelbrant::authz {

class CommandError {
 public:
  explicit constexpr CommandError(std::string_view message) : message_(message) {}

  std::string_view message() const { return message_; }

 private:
  std::string_view message_;
};

class Command {
 public:
  // "/" is the root; other commands are non-empty segments in lower case.
  static Result<Command, CommandError> parse(std::string_view text);

  // Of a constant: a mistake in it ends the program.
  static Command of(std::string_view constant);

  // Whether it is this one or lies below it, segment by segment.
  bool starts_with(const Command& prefix) const;

  // Whether it changes memories and cannot read them.
  bool is_write() const;

  const std::string& text() const { return text_; }

  // "Command(["memory", "write"])"
  std::string debug_text() const;

  bool operator==(const Command&) const = default;

 private:
  explicit Command(std::string_view text) : text_(text) {}

  std::string text_;
};

}  // namespace kelbrant::authz
