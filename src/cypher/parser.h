// Reads a Cypher script: any number of statements, separated by ";". Pure functions of the text.

#pragma once

#include <memory>
#include <span>
#include <string_view>

#include "cypher/arena.h"
#include "cypher/ast.h"
#include "cypher/position.h"

namespace kelbrant::cypher {

// A parsed script with the memory of its tree. Immutable and shared: between threads, with plans
// made from it, and with whatever keeps a view into it.
class Script {
 public:
  std::string_view text() const { return text_; }
  std::span<const ast::Statement> statements() const { return statements_; }

  // How much of the heap the script takes, for caches with a limit.
  size_t bytes() const { return sizeof(*this) + arena_.bytes(); }

 private:
  friend Parsed<std::shared_ptr<const Script>> parse_script(std::string_view text);

  Arena arena_;
  std::string_view text_;
  std::span<const ast::Statement> statements_;
};

Parsed<std::shared_ptr<const Script>> parse_script(std::string_view text);

// Whether the statement, or any statement of the script, changes the graph. A script that does not
// parse counts as a write, so that nothing unknown passes as a read.
bool is_write(const ast::Statement& statement);
bool query_is_write(std::string_view text);

}  // namespace kelbrant::cypher
