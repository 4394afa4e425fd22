// Cuts a script into tokens. White space and comments are skipped and belong to none.

#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "cypher/arena.h"
#include "cypher/position.h"

namespace kelbrant::cypher {

// In the order of the table in lexer.cc.
enum class TokenKind : uint8_t {
  // These carry a value.
  kIdent,
  kParam,
  kInt,
  kFloat,
  kStr,

  kMatch,
  kOptional,
  kMerge,
  kCreate,
  kSet,
  kDelete,
  kDetach,
  kWhere,
  kWith,
  kUnwind,
  kReturn,
  kDistinct,
  kOrder,
  kBy,
  kAsc,
  kDesc,
  kLimit,
  kCall,
  kYield,
  kIn,
  kTransactions,
  kOf,
  kRows,
  kAs,
  kAnd,
  kOr,
  kNot,
  kXor,
  kNull,
  kTrue,
  kFalse,
  kIs,
  kStarts,
  kEnds,
  kContains,
  kIndex,
  kFulltext,
  kDrop,
  kExists,
  kIf,
  kFor,
  kOn,
  kEach,
  kUnion,

  kDollarLParen,
  kLParen,
  kRParen,
  kLBracket,
  kRBracket,
  kLBrace,
  kRBrace,
  kColon,
  kComma,
  kSemicolon,
  kDotDot,
  kDot,
  kPipe,
  kNeq,
  kLe,
  kLarrow,
  kLt,
  kGe,
  kGt,
  kEq,
  kArrow,
  kDashDash,
  kPlus,
  kMinus,
  kStar,
  kSlash,
  kPercent,
  kCaret,
};

struct Token {
  TokenKind kind;
  Span span;
  // Of an identifier or a parameter its name, of a string the text it stands for, of a number its
  // digits; else empty. A view of the script, or of the arena when a string has escapes.
  std::string_view text;
};

// The script must outlive the tokens.
Parsed<std::vector<Token>> lex(std::string_view script, Arena& arena);

// How many tokens there are, up to the first fault. A parsed script takes memory in proportion.
size_t count_tokens(std::string_view script);

// Of the digits of a `kInt` or a `kFloat`.
int64_t int_value(const Token& token);
double float_value(const Token& token);

// The lower-case word of a keyword; nothing for any other kind.
std::optional<std::string_view> keyword(TokenKind kind);

// How messages name the kind, after "expected " or "found ".
std::string describe(TokenKind kind);

// The token as the text of an index definition shows it.
std::string token_text(const Token& token);

}  // namespace kelbrant::cypher
