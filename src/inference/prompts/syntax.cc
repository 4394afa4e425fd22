#include "inference/prompts/syntax.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <optional>
#include <utility>

#include <fmt/core.h>

#include "base/text/text.h"

namespace kelbrant::inference {
namespace {

constexpr int kMaxLevels = 64;
constexpr size_t kMaxSourceBytes = 16 << 20;

struct Filter {
  std::string_view name;
  size_t most_arguments;
};
constexpr std::array<Filter, 7> kFilters{{{"length", 0},
                                          {"join", 1},
                                          {"default", 2},
                                          {"upper", 0},
                                          {"lower", 0},
                                          {"trim", 0},
                                          {"tojson", 0}}};

bool starts_name(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_'; }
bool is_digit(char c) { return c >= '0' && c <= '9'; }
bool is_blank(char c) { return c == ' ' || (c >= '\t' && c <= '\r'); }

struct Token {
  enum class Kind : uint8_t { kEnd, kName, kText, kNumber, kSymbol };
  Kind kind = Kind::kEnd;
  std::string text;
  Json value;  // of a text or number
  uint32_t line = 0;
};

// What stands between `{{` and `}}`, or `{%` and `%}`.
struct Tag {
  std::vector<Token> tokens;  // with an end
  uint32_t line;
};

struct Piece {
  enum class Kind : uint8_t { kText, kOutput, kStatement };
  Kind kind;
  std::string text;
  Tag tag;
};

class Lexer {
 public:
  explicit Lexer(std::string_view source) : source_(source) {}

  TemplateResult<std::vector<Piece>> run() {
    std::vector<Piece> pieces;
    while (at_ < source_.size()) {
      size_t open = at_;
      while ((open = source_.find('{', open)) != std::string_view::npos &&
             (open + 1 == source_.size() || !std::string_view("{%#").contains(source_[open + 1]))) {
        ++open;
      }
      std::string text(source_.substr(at_, open - at_));
      const uint32_t text_line = line_;
      if (std::exchange(trim_next_, false)) {
        text.erase(0, std::ranges::find_if_not(text, is_blank) - text.begin());
      }
      if (open == std::string_view::npos) {
        push_text(pieces, std::move(text), text_line);
        break;
      }
      advance(open);
      const char kind = source_[open + 1];
      advance(open + 2);
      if (peek() == '-') {
        while (!text.empty() && is_blank(text.back())) text.pop_back();
        advance(at_ + 1);
      } else if (peek() == '+') {
        advance(at_ + 1);
      }
      push_text(pieces, std::move(text), text_line);
      if (kind == '#') {
        const size_t close = source_.find("#}", at_);
        if (close == std::string_view::npos) return fail(at_line(line_, "a comment has no end"));
        trim_next_ = close > at_ && source_[close - 1] == '-';
        advance(close + 2);
        continue;
      }
      Tag tag = TRY(read_tag(kind == '{' ? "}}" : "%}"));
      pieces.push_back(
          {kind == '{' ? Piece::Kind::kOutput : Piece::Kind::kStatement, "", std::move(tag)});
    }
    return pieces;
  }

 private:
  char peek(size_t ahead = 0) const {
    return at_ + ahead < source_.size() ? source_[at_ + ahead] : '\0';
  }

  void advance(size_t to) {
    line_ += static_cast<uint32_t>(
        std::ranges::count(source_.substr(at_, std::min(to, source_.size()) - at_), '\n'));
    at_ = to;
  }

  static void push_text(std::vector<Piece>& pieces, std::string text, uint32_t line) {
    if (!text.empty()) pieces.push_back({Piece::Kind::kText, std::move(text), {{}, line}});
  }

  TemplateResult<Tag> read_tag(std::string_view end) {
    Tag tag{.line = line_};
    int open_brackets = 0;
    while (true) {
      while (is_blank(peek())) advance(at_ + 1);
      if (at_ >= source_.size()) return fail(at_line(tag.line, "a tag has no end"));
      const std::string_view rest = source_.substr(at_);
      if (open_brackets == 0 &&
          (rest.starts_with(end) || (rest[0] == '-' && rest.substr(1).starts_with(end)))) {
        trim_next_ = rest[0] == '-';
        advance(at_ + end.size() + (trim_next_ ? 1 : 0));
        tag.tokens.push_back({.line = line_});
        return tag;
      }
      tag.tokens.push_back(TRY(read_token()));
      const std::string& symbol = tag.tokens.back().text;
      if (tag.tokens.back().kind == Token::Kind::kSymbol) {
        if (symbol == "(" || symbol == "[") ++open_brackets;
        if ((symbol == ")" || symbol == "]") && open_brackets > 0) --open_brackets;
      }
    }
  }

  TemplateResult<Token> read_token() {
    const uint32_t line = line_;
    const size_t begin = at_;
    const char first = peek();
    if (starts_name(first)) {
      while (starts_name(peek()) || is_digit(peek())) ++at_;
      return Token{Token::Kind::kName, std::string(source_.substr(begin, at_ - begin)), {}, line};
    }
    if (is_digit(first)) return read_number(line);
    if (first == '"' || first == '\'') return read_text(first, line);
    for (const std::string_view symbol :
         {"==", "!=", "<=", ">=", "<", ">", "|", ".", ",", "(", ")", "[", "]", "=", "-"}) {
      if (!source_.substr(at_).starts_with(symbol)) continue;
      at_ += symbol.size();
      return Token{Token::Kind::kSymbol, std::string(symbol), {}, line};
    }
    return fail(at_line(line, fmt::format("unexpected {}", quoted_text({&first, 1}))));
  }

  TemplateResult<Token> read_number(uint32_t line) {
    const size_t begin = at_;
    while (is_digit(peek())) ++at_;
    const bool is_float = peek() == '.' && is_digit(peek(1));
    if (is_float) {
      ++at_;
      while (is_digit(peek())) ++at_;
    }
    const std::string_view digits = source_.substr(begin, at_ - begin);
    Token token{Token::Kind::kNumber, std::string(digits), {}, line};
    const char* const end = digits.data() + digits.size();
    int64_t whole = 0;
    double number = 0;
    const auto error = is_float ? std::from_chars(digits.data(), end, number).ec
                                : std::from_chars(digits.data(), end, whole).ec;
    if (error != std::errc()) return fail(at_line(line, "a number out of range"));
    token.value = is_float ? Json(number) : Json(whole);
    return token;
  }

  TemplateResult<Token> read_text(char quote, uint32_t line) {
    std::string text;
    for (advance(at_ + 1); peek() != quote; advance(at_ + 1)) {
      if (at_ >= source_.size()) return fail(at_line(line, "a string has no end"));
      if (peek() != '\\') {
        text += peek();
        continue;
      }
      advance(at_ + 1);
      constexpr std::string_view kEscapes = "nrt\\'\"";
      constexpr std::string_view kMeanings = "\n\r\t\\'\"";
      const size_t escape = at_ < source_.size() ? kEscapes.find(peek()) : std::string_view::npos;
      if (escape == std::string_view::npos) return fail(at_line(line, "an unknown escape"));
      text += kMeanings[escape];
    }
    advance(at_ + 1);
    return Token{Token::Kind::kText, text, Json(text), line};
  }

  const std::string_view source_;
  size_t at_ = 0;
  uint32_t line_ = 1;
  bool trim_next_ = false;
};

class ExpressionParser {
 public:
  explicit ExpressionParser(const Tag& tag) : tokens_(tag.tokens) {}

  const Token& peek() const { return tokens_[at_]; }
  uint32_t line() const { return peek().line; }

  bool take(std::string_view text, Token::Kind kind = Token::Kind::kSymbol) {
    if (peek().kind != kind || peek().text != text) return false;
    ++at_;
    return true;
  }
  bool take_word(std::string_view word) { return take(word, Token::Kind::kName); }

  TemplateResult<std::string> name() {
    if (peek().kind != Token::Kind::kName) return unexpected();
    return tokens_[at_++].text;
  }

  TemplateResult<void> end() const {
    if (peek().kind != Token::Kind::kEnd) return unexpected();
    return {};
  }

  std::unexpected<std::string> unexpected() const {
    return fail(at_line(line(), peek().kind == Token::Kind::kEnd
                                    ? "a tag ends too early"
                                    : fmt::format("unexpected {}", quoted_text(peek().text))));
  }

  TemplateResult<Expression> expression() {
    if (++level_ > kMaxLevels) return fail(at_line(line(), "an expression of too many levels"));
    Expression left = TRY(conjunction());
    while (take_word("or"))
      left = joined(Expression::Kind::kOr, std::move(left), TRY(conjunction()));
    --level_;
    return left;
  }

 private:
  static Expression joined(Expression::Kind kind, Expression left, Expression right,
                           std::string name = "") {
    const uint32_t line = left.line;
    Expression whole{.kind = kind, .line = line, .name = std::move(name)};
    whole.parts.push_back(std::move(left));
    whole.parts.push_back(std::move(right));
    return whole;
  }

  static Expression around(Expression::Kind kind, Expression inner, std::string name = "") {
    const uint32_t line = inner.line;
    Expression whole{.kind = kind, .line = line, .name = std::move(name)};
    whole.parts.push_back(std::move(inner));
    return whole;
  }

  TemplateResult<Expression> conjunction() {
    Expression left = TRY(negation());
    while (take_word("and"))
      left = joined(Expression::Kind::kAnd, std::move(left), TRY(negation()));
    return left;
  }

  TemplateResult<Expression> negation() {
    if (!take_word("not")) return comparison();
    if (++level_ > kMaxLevels) return fail(at_line(line(), "an expression of too many levels"));
    Expression inner = TRY(negation());
    --level_;
    return around(Expression::Kind::kNot, std::move(inner));
  }

  TemplateResult<Expression> comparison() {
    Expression left = TRY(postfix());
    for (const std::string_view symbol : {"==", "!=", "<=", ">=", "<", ">"}) {
      if (!take(symbol)) continue;
      return joined(Expression::Kind::kCompare, std::move(left), TRY(postfix()),
                    std::string(symbol));
    }
    if (take_word("in")) {
      return joined(Expression::Kind::kCompare, std::move(left), TRY(postfix()), "in");
    }
    if (peek().kind == Token::Kind::kName && peek().text == "not") {
      ++at_;
      if (!take_word("in")) return unexpected();
      return around(Expression::Kind::kNot,
                    joined(Expression::Kind::kCompare, std::move(left), TRY(postfix()), "in"));
    }
    return left;
  }

  // Each step wraps what came before, so their number is bounded like other nesting.
  TemplateResult<Expression> postfix() {
    Expression value = TRY(primary());
    for (int steps = 0;; ++steps) {
      if (steps > kMaxLevels) return fail(at_line(line(), "an expression of too many levels"));
      if (take(".")) {
        value = around(Expression::Kind::kMember, std::move(value), TRY(name()));
      } else if (take("[")) {
        value = joined(Expression::Kind::kSubscript, std::move(value), TRY(expression()));
        if (!take("]")) return unexpected();
      } else if (take("|")) {
        value = TRY(filter(std::move(value)));
      } else if (take_word("is")) {
        const bool negated = take_word("not");
        if (take_word("defined")) {
          value = around(Expression::Kind::kIsDefined, std::move(value));
        } else if (take_word("none")) {
          value = around(Expression::Kind::kIsNone, std::move(value));
        } else {
          return unexpected();
        }
        if (negated) value = around(Expression::Kind::kNot, std::move(value));
      } else {
        return value;
      }
    }
  }

  TemplateResult<Expression> filter(Expression value) {
    const uint32_t filter_line = line();
    const std::string filter_name = TRY(name());
    const auto known = std::ranges::find(kFilters, filter_name, &Filter::name);
    if (known == kFilters.end()) {
      return fail(
          at_line(filter_line, fmt::format("no filter named {}", quoted_text(filter_name))));
    }
    Expression whole = around(Expression::Kind::kFilter, std::move(value), filter_name);
    whole.line = filter_line;
    if (take("(") && !take(")")) {
      do {
        whole.parts.push_back(TRY(expression()));
      } while (take(","));
      if (!take(")")) return unexpected();
    }
    if (whole.parts.size() - 1 > known->most_arguments) {
      return fail(at_line(filter_line, fmt::format("too many arguments for {}", filter_name)));
    }
    return whole;
  }

  TemplateResult<Expression> primary() {
    const Token token = peek();
    if (take("(")) {
      Expression inner = TRY(expression());
      if (!take(")")) return unexpected();
      return inner;
    }
    const bool negative = take("-");
    if (peek().kind == Token::Kind::kNumber) {
      Json number = tokens_[at_++].value;
      if (negative && number.is_number_float()) number = -number.get<double>();
      if (negative && number.is_number_integer()) number = -number.get<int64_t>();
      return Expression{Expression::Kind::kLiteral, token.line, "", std::move(number)};
    }
    if (negative) return unexpected();
    if (token.kind == Token::Kind::kText) {
      ++at_;
      return Expression{Expression::Kind::kLiteral, token.line, "", token.value};
    }
    const std::string word = TRY(name());
    for (const auto& [names, value] :
         {std::pair("true True", Json(true)), std::pair("false False", Json(false)),
          std::pair("none None", Json())}) {
      if (std::ranges::count(split_words(names), word) > 0) {
        return Expression{Expression::Kind::kLiteral, token.line, "", value};
      }
    }
    if (std::ranges::count(std::array{"and", "or", "not", "in", "is", "if", "else"}, word) > 0) {
      --at_;
      return unexpected();
    }
    return Expression{Expression::Kind::kVariable, token.line, word};
  }

  const std::vector<Token>& tokens_;
  size_t at_ = 0;
  int level_ = 0;
};

class Parser {
 public:
  explicit Parser(std::vector<Piece> pieces) : pieces_(std::move(pieces)) {}

  TemplateResult<Template::Block> run() {
    std::string end;
    Template::Block root = TRY(block({}, end));
    return root;
  }

 private:
  // Up to a statement that begins with one of these words, which is left to the caller as `end`; or
  // to the end of the template if there are none.
  TemplateResult<Template::Block> block(std::initializer_list<std::string_view> ends,
                                        std::string& end) {
    const uint32_t first_line = at_ > 0 ? pieces_[at_ - 1].tag.line : 1;
    if (++level_ > kMaxLevels) return fail(at_line(first_line, "blocks of too many levels"));
    Template::Block block;
    for (; at_ < pieces_.size(); ++at_) {
      Piece& piece = pieces_[at_];
      if (piece.kind == Piece::Kind::kText) {
        block.statements.push_back({Statement::Kind::kText, piece.tag.line, std::move(piece.text)});
        continue;
      }
      ExpressionParser tag(piece.tag);
      if (piece.kind == Piece::Kind::kOutput) {
        Statement output{Statement::Kind::kOutput, piece.tag.line};
        output.expressions.push_back(TRY(tag.expression()));
        TRY(tag.end());
        block.statements.push_back(std::move(output));
        continue;
      }
      const std::string word = TRY(tag.name());
      if (std::ranges::count(ends, word) > 0) {
        end = word;
        --level_;
        return block;
      }
      if (word == "if") {
        block.statements.push_back(TRY(branches(tag)));
      } else if (word == "for") {
        block.statements.push_back(TRY(loop(tag)));
      } else if (word == "set") {
        Statement set{Statement::Kind::kSet, piece.tag.line, TRY(tag.name())};
        if (!tag.take("=")) return tag.unexpected();
        set.expressions.push_back(TRY(tag.expression()));
        TRY(tag.end());
        block.statements.push_back(std::move(set));
      } else {
        return fail(at_line(piece.tag.line, fmt::format("unexpected {}", quoted_text(word))));
      }
    }
    if (ends.size() > 0) return fail(at_line(first_line, "a block has no end"));
    --level_;
    return block;
  }

  TemplateResult<Statement> branches(ExpressionParser tag) {
    Statement branches{Statement::Kind::kIf, tag.line()};
    branches.expressions.push_back(TRY(tag.expression()));
    TRY(tag.end());
    std::string end;
    while (true) {
      ++at_;
      const bool was_else = end == "else";
      branches.blocks.push_back(
          TRY(was_else ? block({"endif"}, end) : block({"elif", "else", "endif"}, end)));
      ExpressionParser next(pieces_[at_].tag);
      TRY(next.name());
      if (end == "elif") branches.expressions.push_back(TRY(next.expression()));
      TRY(next.end());
      if (end == "endif") return branches;
    }
  }

  TemplateResult<Statement> loop(ExpressionParser tag) {
    Statement loop{Statement::Kind::kFor, tag.line(), TRY(tag.name())};
    if (!tag.take_word("in")) return tag.unexpected();
    loop.expressions.push_back(TRY(tag.expression()));
    TRY(tag.end());
    ++at_;
    std::string end;
    loop.blocks.push_back(TRY(block({"endfor"}, end)));
    ExpressionParser last(pieces_[at_].tag);
    TRY(last.name());
    TRY(last.end());
    return loop;
  }

  std::vector<Piece> pieces_;
  size_t at_ = 0;
  int level_ = 0;
};

}  // namespace

std::string at_line(uint32_t line, std::string_view what) {
  return fmt::format("line {}: {}", line, what);
}

TemplateResult<Template::Block> parse_template(std::string_view source) {
  if (source.size() > kMaxSourceBytes) return fail(std::string("a template of more than 16 MiB"));
  // Like Jinja: all line ends are line feeds, and the last one is not part of the text.
  std::string text;
  text.reserve(source.size());
  for (size_t i = 0; i < source.size(); ++i) {
    if (source[i] != '\r') {
      text += source[i];
    } else if (i + 1 == source.size() || source[i + 1] != '\n') {
      text += '\n';
    }
  }
  if (text.ends_with('\n')) text.pop_back();
  return Parser(TRY(Lexer(text).run())).run();
}

}  // namespace kelbrant::inference
