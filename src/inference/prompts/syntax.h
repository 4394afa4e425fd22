// The syntax tree of a template.

#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "inference/model/json.h"
#include "inference/prompts/template.h"

namespace kelbrant::inference {

struct Expression {
  enum class Kind : uint8_t {
    kLiteral,
    kVariable,   // name
    kMember,     // part 0, name
    kSubscript,  // part 0 [ part 1 ]
    kFilter,     // name applied to part 0 with the further parts
    kIsDefined,
    kIsNone,
    kNot,
    kAnd,
    kOr,
    kCompare,  // name is the operator
  };

  Kind kind;
  uint32_t line;
  std::string name{};
  Json literal{};
  std::vector<Expression> parts{};
};

struct Statement;

struct Template::Block {
  std::vector<Statement> statements;
};

struct Statement {
  enum class Kind : uint8_t { kText, kOutput, kIf, kFor, kSet };

  Kind kind;
  uint32_t line;
  std::string text{};                     // the text, or the variable that is set
  std::vector<Expression> expressions{};  // of an `if`, one for each branch but `else`
  std::vector<Template::Block> blocks{};  // the branches, or the loop's body
};

TemplateResult<Template::Block> parse_template(std::string_view source);

// "line 3: ..."
std::string at_line(uint32_t line, std::string_view what);

}  // namespace kelbrant::inference
