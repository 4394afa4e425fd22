#include "cypher/lexer.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <limits>

#include <fmt/format.h>

#include "base/text/ascii.h"
#include "base/text/text.h"
#include "base/text/utf8.h"

namespace kelbrant::cypher {
namespace {

struct KindInfo {
  std::string_view name;
  std::string_view spelling;  // keywords in lower case; empty for the kinds that carry a value
  // Messages show the spelling instead of the name.
  bool plain = false;
};

constexpr KindInfo kKinds[] = {
    {"Ident", ""},
    {"Param", ""},
    {"Int", ""},
    {"Float", ""},
    {"Str", ""},

    {"Match", "match", true},
    {"Optional", "optional"},
    {"Merge", "merge", true},
    {"Create", "create", true},
    {"Set", "set", true},
    {"Delete", "delete", true},
    {"Detach", "detach"},
    {"Where", "where", true},
    {"With", "with", true},
    {"Unwind", "unwind", true},
    {"Return", "return", true},
    {"Distinct", "distinct"},
    {"Order", "order", true},
    {"By", "by", true},
    {"Asc", "asc"},
    {"Desc", "desc"},
    {"Limit", "limit", true},
    {"Call", "call", true},
    {"Yield", "yield", true},
    {"In", "in", true},
    {"Transactions", "transactions"},
    {"Of", "of"},
    {"Rows", "rows"},
    {"As", "as"},
    {"And", "and"},
    {"Or", "or"},
    {"Not", "not", true},
    {"Xor", "xor"},
    {"Null", "null", true},
    {"True", "true"},
    {"False", "false"},
    {"Is", "is"},
    {"Starts", "starts"},
    {"Ends", "ends"},
    {"Contains", "contains"},
    {"Index", "index"},
    {"Fulltext", "fulltext"},
    {"Drop", "drop"},
    {"Exists", "exists"},
    {"If", "if"},
    {"For", "for"},
    {"On", "on"},
    {"Each", "each"},
    {"Union", "union"},

    {"DollarLParen", "$("},
    {"LParen", "(", true},
    {"RParen", ")", true},
    {"LBracket", "[", true},
    {"RBracket", "]", true},
    {"LBrace", "{"},
    {"RBrace", "}"},
    {"Colon", ":"},
    {"Comma", ",", true},
    {"Semicolon", ";"},
    {"DotDot", ".."},
    {"Dot", "."},
    {"Pipe", "|"},
    {"Neq", "<>"},
    {"Le", "<="},
    {"Larrow", "<-"},
    {"Lt", "<"},
    {"Ge", ">="},
    {"Gt", ">"},
    {"Eq", "="},
    {"Arrow", "->"},
    {"DashDash", "--"},
    {"Plus", "+"},
    {"Minus", "-"},
    {"Star", "*"},
    {"Slash", "/"},
    {"Percent", "%"},
    {"Caret", "^"},
};

constexpr size_t index_of(TokenKind kind) { return static_cast<size_t>(kind); }

constexpr size_t kFirstKeyword = index_of(TokenKind::kMatch);
constexpr size_t kFirstSign = index_of(TokenKind::kDollarLParen);
static_assert(std::size(kKinds) == index_of(TokenKind::kCaret) + 1);
static_assert(kKinds[kFirstSign].name == "DollarLParen");

// The letter that Unicode folds to "s", as keywords do.
constexpr std::string_view kLongS = "\u017f";

constexpr bool is_digit(char c) { return c >= '0' && c <= '9'; }
bool is_name_start(char c) { return (to_lower(c) >= 'a' && to_lower(c) <= 'z') || c == '_'; }
bool is_name_part(char c) { return is_name_start(c) || is_digit(c); }
constexpr bool is_blank(char c) { return c == ' ' || c == '\t' || c == '\n' || c == '\r'; }

template <typename Predicate>
size_t length_while(std::string_view text, Predicate holds) {
  return std::ranges::find_if_not(text, holds) - text.begin();
}

// How many bytes of the text spell the word; 0 if they do not.
size_t spelled(std::string_view word, std::string_view text) {
  size_t used = 0;
  for (const char letter : word) {
    const std::string_view rest = text.substr(used);
    if (!rest.empty() && to_lower(rest.front()) == letter) {
      ++used;
    } else if (letter == 's' && rest.starts_with(kLongS)) {
      used += kLongS.size();
    } else {
      return 0;
    }
  }
  return used;
}

std::string_view without_quotes(std::string_view literal) {
  return literal.substr(1, literal.size() - 2);
}

// Takes the rest of "\u{41}" after the "u".
std::optional<char32_t> take_code(std::string_view& text) {
  const size_t end = text.find('}');
  if (!text.starts_with('{') || end == text.npos) return {};
  std::string_view digits = text.substr(1, end - 1);
  text.remove_prefix(end + 1);
  if (digits.starts_with('+')) digits.remove_prefix(1);
  uint32_t code = 0;
  const auto [stop, error] = std::from_chars(digits.begin(), digits.end(), code, 16);
  const bool surrogate = code >= 0xd800 && code <= 0xdfff;
  if (stop != digits.end() || error != std::errc() || surrogate || code > 0x10ffff) return {};
  return code;
}

std::optional<std::string> unescape(std::string_view text) {
  std::string out;
  while (!text.empty()) {
    const size_t plain = std::min(text.find('\\'), text.size());
    out += text.substr(0, plain);
    text.remove_prefix(plain);
    if (text.empty()) break;
    const char escaped = text[1];  // a literal does not end in its escape character
    text.remove_prefix(2);
    if (escaped == 'u') {
      const auto code = take_code(text);
      if (!code) return {};
      append_code_point(out, *code);
    } else if (escaped == 'n') {
      out += '\n';
    } else if (escaped == 't') {
      out += '\t';
    } else if (escaped == '\'' || escaped == '"' || escaped == '\\') {
      out += escaped;
    } else {
      return {};
    }
  }
  return out;
}

class Lexer {
 public:
  Lexer(std::string_view script, Arena& arena) : script_(script), arena_(arena) {}

  // Nothing at the end of the script.
  Parsed<std::optional<Token>> next() {
    if (at_ == 0 && !is_utf8(script_)) return fail(ill_formed());
    if (!TRY(skip_to_token())) return std::nullopt;
    TRY(take_token());
    return token_;
  }

 private:
  std::string_view rest() const { return script_.substr(at_); }

  static ParseError unrecognized(size_t begin, size_t end) {
    return {"unrecognized token", {begin, end}};
  }

  // The first bytes that are no UTF-8.
  ParseError ill_formed() const {
    std::string_view after = script_;
    size_t begin = 0;
    while (is_utf8(script_.substr(begin, script_.size() - after.size() - begin))) {
      begin = script_.size() - after.size();
      take_code_point(after);
    }
    return unrecognized(begin, script_.size() - after.size());
  }

  void add(TokenKind kind, size_t size, std::string_view text = {}) {
    token_ = {kind, {at_, at_ + size}, text};
    at_ += size;
  }

  // False at the end of the script.
  Parsed<bool> skip_to_token() {
    while (at_ < script_.size()) {
      if (is_blank(script_[at_])) {
        ++at_;
      } else if (rest().starts_with("//")) {
        at_ = std::min(script_.find('\n', at_), script_.size());
      } else if (rest().starts_with("/*")) {
        const size_t end = script_.find("*/", at_ + 2);
        if (end == script_.npos) return fail(unrecognized(at_, script_.size()));
        at_ = end + 2;
      } else {
        return true;
      }
    }
    return false;
  }

  Parsed<> take_token() {
    const char first = script_[at_];
    if (is_name_start(first) || rest().starts_with(kLongS)) return take_word();
    if (is_digit(first)) return take_number();
    if (first == '"' || first == '\'') return take_string();
    if (first == '`') return take_quoted_name();
    if (first == '$' && at_ + 1 < script_.size() && is_name_start(script_[at_ + 1])) {
      const std::string_view name = rest().substr(1, length_while(rest().substr(1), is_name_part));
      add(TokenKind::kParam, name.size() + 1, name);
      return {};
    }
    return take_sign();
  }

  // The longest of all keywords and the identifier here; a keyword when both are as long.
  Parsed<> take_word() {
    size_t longest = length_while(rest(), is_name_part);
    TokenKind kind = TokenKind::kIdent;
    const bool long_s = rest().substr(longest).starts_with(kLongS);
    for (size_t i = kFirstKeyword; i < kFirstSign; ++i) {
      const std::string_view word = kKinds[i].spelling;
      if (!long_s && word.size() != longest) continue;
      if (const size_t size = spelled(word, rest());
          size > longest || (size == longest && size > 0 && kind == TokenKind::kIdent)) {
        longest = size;
        kind = static_cast<TokenKind>(i);
      }
    }
    if (longest == 0) return fail(unrecognized(at_, at_ + kLongS.size()));
    add(kind, longest, kind == TokenKind::kIdent ? rest().substr(0, longest) : std::string_view());
    return {};
  }

  Parsed<> take_quoted_name() {
    const size_t end = script_.find('`', at_ + 1);
    if (end == script_.npos) return fail(unrecognized(at_, script_.size()));
    const std::string_view quoted = script_.substr(at_, end + 1 - at_);
    add(TokenKind::kIdent, quoted.size(), without_quotes(quoted));
    return {};
  }

  Parsed<> take_number() {
    TokenKind kind = TokenKind::kInt;
    size_t size = length_while(rest(), is_digit);
    const auto digits_at = [&](size_t from) {
      return from < rest().size() ? length_while(rest().substr(from), is_digit) : 0;
    };
    if (rest().substr(size).starts_with('.') && digits_at(size + 1) > 0) {
      size += 1 + digits_at(size + 1);
      kind = TokenKind::kFloat;
    }
    if (size < rest().size() && to_lower(rest()[size]) == 'e') {
      const bool sign =
          size + 1 < rest().size() && (rest()[size + 1] == '+' || rest()[size + 1] == '-');
      const size_t exponent = size + 1 + sign;
      if (const size_t digits = digits_at(exponent); digits > 0) {
        size = exponent + digits;
        kind = TokenKind::kFloat;
      }
    }
    const std::string_view digits = rest().substr(0, size);
    if (int64_t value; kind == TokenKind::kInt &&
                       std::from_chars(digits.begin(), digits.end(), value).ec != std::errc()) {
      return fail(unrecognized(at_, at_ + size));
    }
    add(kind, size, digits);
    return {};
  }

  Parsed<> take_string() {
    const char quote = script_[at_];
    bool escapes = false;
    size_t end = at_ + 1;
    for (; end < script_.size() && script_[end] != quote; ++end) {
      if (script_[end] != '\\') continue;
      if (end + 1 == script_.size() || script_[end + 1] == '\n') break;
      escapes = true;
      ++end;
    }
    if (end >= script_.size() || script_[end] != quote) {
      return fail(ParseError("unterminated string literal", {at_, end}));
    }
    const std::string_view literal = script_.substr(at_, end + 1 - at_);
    std::string_view text = without_quotes(literal);
    if (escapes) {
      const auto unescaped = unescape(text);
      if (!unescaped) return fail(ParseError("invalid escape sequence", {at_, end + 1}));
      text = arena_.copy(*unescaped);
    }
    add(TokenKind::kStr, literal.size(), text);
    return {};
  }

  // The longest of the signs that stand here.
  Parsed<> take_sign() {
    for (const size_t size : {2, 1}) {
      for (size_t i = kFirstSign; i < std::size(kKinds); ++i) {
        if (kKinds[i].spelling.size() == size && rest().starts_with(kKinds[i].spelling)) {
          add(static_cast<TokenKind>(i), size);
          return {};
        }
      }
    }
    std::string_view after = rest();
    take_code_point(after);
    return fail(unrecognized(at_, script_.size() - after.size()));
  }

  std::string_view script_;
  Arena& arena_;
  size_t at_ = 0;
  Token token_{};  // the last one
};

// For a number that no double holds: whether it is too large or too small to tell from 0.
double beyond_range(std::string_view number) {
  const size_t e = number.find_first_of("eE");
  const std::string_view digits = number.substr(0, e);
  int64_t order = 0;
  if (e != number.npos) {
    std::string_view exponent = number.substr(e + 1);
    if (exponent.starts_with('+')) exponent.remove_prefix(1);
    if (std::from_chars(exponent.begin(), exponent.end(), order).ec != std::errc()) {
      order = exponent.starts_with('-') ? std::numeric_limits<int32_t>::min()
                                        : std::numeric_limits<int32_t>::max();
    }
  }
  const size_t point = std::min(digits.find('.'), digits.size());
  const size_t first = digits.find_first_of("123456789");
  order += static_cast<int64_t>(point) - static_cast<int64_t>(first);
  return order > 0 ? std::numeric_limits<double>::infinity() : 0;
}

}  // namespace

Parsed<std::vector<Token>> lex(std::string_view script, Arena& arena) {
  std::vector<Token> tokens;
  Lexer lexer(script, arena);
  while (const auto token = TRY(lexer.next())) tokens.push_back(*token);
  return tokens;
}

size_t count_tokens(std::string_view script) {
  Arena arena;
  Lexer lexer(script, arena);
  size_t count = 0;
  for (auto token = lexer.next(); token && *token; token = lexer.next()) ++count;
  return count;
}

int64_t int_value(const Token& token) {
  int64_t value = 0;
  std::from_chars(token.text.begin(), token.text.end(), value);
  return value;
}

double float_value(const Token& token) {
  double value = 0;
  const auto [stop, error] = std::from_chars(token.text.begin(), token.text.end(), value);
  return error == std::errc() ? value : beyond_range(token.text);
}

std::optional<std::string_view> keyword(TokenKind kind) {
  if (index_of(kind) < kFirstKeyword || index_of(kind) >= kFirstSign) return {};
  return kKinds[index_of(kind)].spelling;
}

std::string describe(TokenKind kind) {
  const KindInfo& info = kKinds[index_of(kind)];
  if (!info.plain) return std::string(info.name);
  if (!keyword(kind)) return fmt::format("'{}'", info.spelling);
  std::string word(info.spelling);
  std::ranges::transform(word, word.begin(), [](char c) { return static_cast<char>(c - 32); });
  return word;
}

std::string token_text(const Token& token) {
  switch (token.kind) {
    case TokenKind::kIdent:
      return std::string(token.text);
    case TokenKind::kParam:
      return fmt::format("${}", token.text);
    case TokenKind::kInt:
      return std::to_string(int_value(token));
    case TokenKind::kFloat:
      return plain_float(float_value(token));
    case TokenKind::kStr:
      return quoted_text(token.text);
    case TokenKind::kLParen:
    case TokenKind::kRParen:
    case TokenKind::kLBracket:
    case TokenKind::kRBracket:
    case TokenKind::kLBrace:
    case TokenKind::kRBrace:
    case TokenKind::kColon:
    case TokenKind::kComma:
    case TokenKind::kDotDot:
    case TokenKind::kDot:
    case TokenKind::kPipe:
    case TokenKind::kLarrow:
    case TokenKind::kArrow:
    case TokenKind::kMinus:
      return std::string(kKinds[index_of(token.kind)].spelling);
    default: {
      std::string name(kKinds[index_of(token.kind)].name);
      std::ranges::transform(name, name.begin(), [](char c) { return c >= 'a' ? c - 32 : c; });
      return name;
    }
  }
}

}  // namespace kelbrant::cypher
