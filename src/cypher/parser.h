// Reads a Cypher script: any number of statements, separated by ";". Pure functions of the text.

#pragma once

#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <utility>

#include "base/result.h"
#include "cypher/arena.h"
#include "cypher/ast.h"
#include "cypher/position.h"

namespace kelbrant::cypher {

// The first fault of a script. The span lies in the whole script, whichever statement it is in.
class ParseError {
 public:
  ParseError(std::string message, Span span) : message_(std::move(message)), span_(span) {}

  const std::string& message() const { return message_; }
  Span span() const { return span_; }

 private:
  std::string message_;
  Span span_;
};

// A parsed script with the memory of its tree. Immutable and shared: between threads, with plans
// made from it, and with whatever keeps a view into it.
class Script {
 public:
  std::string_view text() const { return text_; }
  std::span<const ast::Statement> statements() const { return statements_; }

  // What it takes of the heap, for caches with a limit.
  size_t bytes() const { return sizeof(*this) + arena_.bytes(); }

 private:
  friend Result<std::shared_ptr<const Script>, ParseError> parse_script(std::string_view text);

  Arena arena_;
  std::string_view text_;
  std::span<const ast::Statement> statements_;
};

Result<std::shared_ptr<const Script>, ParseError> parse_script(std::string_view text);

// Whether the statement, or any statement of the script, changes the graph. A script that does not
// parse counts as a write, so that nothing unknown passes as a read.
bool is_write(const ast::Statement& statement);
bool query_is_write(std::string_view text);

}  // namespace kelbrant::cypher
