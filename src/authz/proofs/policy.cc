#include "authz/proofs/policy.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <cstring>
#include <deque>
#include <utility>

#include <fmt/format.h>

#include "authz/invalid.h"
#include "base/text/text.h"

namespace kelbrant::authz {
namespace {

using Kind = Statement::Kind;

// Indexed by `Statement::Kind`.
constexpr std::array<std::string_view, 12> kOperators = {
    "==", "!=", ">", ">=", "<", "<=", "like", "and", "or", "not", "all", "any"};

// --- Selectors as text ---

bool is_name_character(char c) {
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '_' ||
         c == '-';
}

class SelectorParser {
 public:
  explicit SelectorParser(std::string_view text) : text_(text), rest_(text) {}

  Result<Selector> parse() {
    Selector selector{std::string(text_), {}};
    if (rest_.empty()) return invalid();
    while (!rest_.empty()) {
      const bool has_dot = take('.');
      Selector::Step step;
      if (take('[')) {
        step.what = TRY(bracket());
      } else if (!has_dot) {
        return invalid();
      } else if (rest_.empty()) {
        break;
      } else {
        step.what = TRY(name());
      }
      step.is_optional = take('?');
      selector.steps.push_back(std::move(step));
    }
    return selector;
  }

 private:
  std::unexpected<Error> invalid() const {
    return authz::invalid(fmt::format("invalid selector {}", quoted_text(text_)));
  }

  bool take(char c) {
    if (!rest_.starts_with(c)) return false;
    rest_.remove_prefix(1);
    return true;
  }

  Result<Selector::Field> name() {
    const auto end = std::ranges::find_if_not(rest_, is_name_character);
    if (end == rest_.begin()) return invalid();
    const std::string_view name(rest_.begin(), end);
    rest_.remove_prefix(name.size());
    return Selector::Field{std::string(name)};
  }

  // Behind the opening bracket.
  Result<decltype(Selector::Step::what)> bracket() {
    if (take(']')) return Selector::Values{};
    if (take('"')) return quoted_name();
    const std::optional<int64_t> begin = TRY(number());
    if (take(':')) {
      const std::optional<int64_t> end = TRY(number());
      if (!take(']') || (!begin && !end)) return invalid();
      return Selector::Slice{begin, end};
    }
    if (!begin || !take(']')) return invalid();
    return Selector::Index{*begin};
  }

  Result<decltype(Selector::Step::what)> quoted_name() {
    std::string name;
    while (!take('"')) {
      take('\\');
      if (rest_.empty()) return invalid();
      name += rest_.front();
      rest_.remove_prefix(1);
    }
    if (!take(']')) return invalid();
    return Selector::Field{std::move(name)};
  }

  Result<std::optional<int64_t>> number() {
    if (rest_.starts_with(':') || rest_.starts_with(']')) return std::nullopt;
    int64_t value = 0;
    const auto [end, failure] = std::from_chars(rest_.begin(), rest_.end(), value);
    if (failure != std::errc()) return invalid();
    rest_.remove_prefix(end - rest_.begin());
    return value;
  }

  const std::string_view text_;
  std::string_view rest_;
};

// --- Comparisons ---

// How two numbers compare; nothing if one is no number.
Result<std::optional<std::partial_ordering>> compare_numbers(const Cbor& a, const Cbor& b) {
  const auto *a_int = a.get_if<Cbor::Integer>(), *b_int = b.get_if<Cbor::Integer>();
  const auto *a_float = a.get_if<double>(), *b_float = b.get_if<double>();
  if (a_int && b_int) return *a_int <=> *b_int;
  if (a_float && b_float) return *a_float <=> *b_float;
  if (!(a_int && b_float) && !(a_float && b_int)) return std::nullopt;
  const double number = a_float ? *a_float : *b_float;
  if (std::trunc(number) != number) return invalid("cannot convert non-whole float to int");
  // Clamped so that the conversion cannot overflow. No CBOR integer is beyond these bounds.
  const auto whole = static_cast<Cbor::Integer>(std::clamp(number, -0x1p100, 0x1p100));
  return a_int ? *a_int <=> whole : whole <=> *b_int;
}

// Matches in linear time, without backtracking: each piece between two stars is taken at the first
// place where it occurs.
bool is_like(std::string_view text, std::string_view pattern) {
  std::vector<std::string> pieces(1);
  for (size_t i = 0; i < pattern.size(); ++i) {
    if (pattern[i] == '*') {
      pieces.emplace_back();
    } else {
      if (pattern[i] == '\\' && pattern.substr(i + 1).starts_with('*')) ++i;
      pieces.back() += pattern[i];
    }
  }
  if (pieces.size() == 1) return text == pieces[0];
  if (!text.starts_with(pieces.front())) return false;
  text.remove_prefix(pieces.front().size());
  if (!text.ends_with(pieces.back())) return false;
  text.remove_suffix(pieces.back().size());
  for (size_t i = 1; i + 1 < pieces.size(); ++i) {
    const void* const found =
        ::memmem(text.data(), text.size(), pieces[i].data(), pieces[i].size());
    if (found == nullptr) return false;
    text.remove_prefix(static_cast<const char*>(found) - text.data() + pieces[i].size());
  }
  return true;
}

// --- Evaluation ---

// One token may hold thousands of statements about large arguments, so the work is limited.
class Evaluation {
 public:
  Result<bool> holds(const Statement& statement, const Cbor& subject) {
    TRY(spend(1));
    switch (statement.kind) {
      case Kind::kAnd:
        for (const Statement& inner : statement.inner) {
          if (!TRY(holds(inner, subject))) return false;
        }
        return true;
      case Kind::kOr:
        for (const Statement& inner : statement.inner) {
          if (TRY(holds(inner, subject))) return true;
        }
        return statement.inner.empty();
      case Kind::kNot:
        return !TRY(holds(statement.inner.front(), subject));
      default:
        break;
    }
    const Cbor& selected = *TRY(select(statement.selector, subject));
    switch (statement.kind) {
      case Kind::kEqual:
        return selected == statement.value;
      case Kind::kNotEqual:
        return selected != statement.value;
      case Kind::kLike:
        return like(selected, statement.value);
      case Kind::kAll:
      case Kind::kAny:
        return quantified(statement, selected);
      default:
        return ordered(statement.kind, selected, statement.value);
    }
  }

 private:
  static constexpr size_t kMaxWork = 1 << 18;

  Result<> spend(size_t work) {
    work_ += work;
    if (work_ > kMaxWork) return invalid("the policy takes too long to check");
    return {};
  }

  Result<bool> like(const Cbor& selected, const Cbor& pattern) {
    const auto* text = selected.get_if<std::string>();
    if (!text) return false;
    const std::string& form = *pattern.get_if<std::string>();
    TRY(spend((text->size() + form.size()) / 16));
    return is_like(*text, form);
  }

  Result<bool> quantified(const Statement& statement, const Cbor& selected) {
    const bool is_all = statement.kind == Kind::kAll;
    const Statement& inner = statement.inner.front();
    if (const auto* list = selected.get_if<Cbor::List>()) {
      for (const Cbor& item : *list) {
        if (TRY(holds(inner, item)) != is_all) return !is_all;
      }
      return is_all;
    }
    if (const auto* map = selected.get_if<Cbor::Map>()) {
      for (const auto& [key, item] : map->entries()) {
        if (TRY(holds(inner, item)) != is_all) return !is_all;
      }
      return is_all;
    }
    return false;
  }

  static Result<bool> ordered(Kind kind, const Cbor& selected, const Cbor& value) {
    const auto order = TRY(compare_numbers(selected, value));
    if (!order) return false;
    switch (kind) {
      case Kind::kGreater:
        return *order > 0;
      case Kind::kGreaterOrEqual:
        return *order >= 0;
      case Kind::kLess:
        return *order < 0;
      default:
        return *order <= 0;
    }
  }

  Result<const Cbor*> select(const Selector& selector, const Cbor& subject) {
    static const Cbor kNull;
    const Cbor* at = &subject;
    for (const Selector::Step& step : selector.steps) {
      TRY(spend(1));
      const Cbor* const next =
          TRY(std::visit([&](const auto& what) { return take(*at, what); }, step.what));
      if (next == nullptr && !step.is_optional) {
        return invalid(fmt::format("Selector {} encountered runtime error: there is no such value",
                                   selector.text));
      }
      at = next ? next : &kNull;
    }
    return at;
  }

  // `take` follows one step of a selector, and gives null if there is no such value.

  static Result<const Cbor*> take(const Cbor& from, const Selector::Field& field) {
    const auto* map = from.get_if<Cbor::Map>();
    return map ? map->find(field.name) : nullptr;
  }

  Result<const Cbor*> take(const Cbor& from, const Selector::Index& step) {
    const auto* list = from.get_if<Cbor::List>();
    const auto* bytes = from.get_if<Cbor::ByteString>();
    if (!list && !bytes) return nullptr;
    const auto size = static_cast<int64_t>(list ? list->size() : bytes->bytes.size());
    const int64_t index = step.index < 0 ? step.index + size : step.index;
    if (index < 0 || index >= size) return nullptr;
    if (list) return &(*list)[index];
    return keep(Cbor::Integer{static_cast<uint8_t>(bytes->bytes[index])});
  }

  Result<const Cbor*> take(const Cbor& from, const Selector::Slice& slice) {
    const auto* list = from.get_if<Cbor::List>();
    const auto* bytes = from.get_if<Cbor::ByteString>();
    if (!list && !bytes) return nullptr;
    const auto size = static_cast<int64_t>(list ? list->size() : bytes->bytes.size());
    const auto place = [&](int64_t index) {
      return std::clamp<int64_t>(index < 0 ? index + size : index, 0, size);
    };
    const int64_t begin = place(slice.begin.value_or(0));
    const int64_t end = std::max(begin, place(slice.end.value_or(size)));
    TRY(spend(weight(from)));
    if (bytes) return keep(Cbor::ByteString{bytes->bytes.substr(begin, end - begin)});
    return keep(Cbor::List(list->begin() + begin, list->begin() + end));
  }

  Result<const Cbor*> take(const Cbor& from, Selector::Values) {
    if (from.get_if<Cbor::List>()) return &from;
    const auto* map = from.get_if<Cbor::Map>();
    if (!map) return nullptr;
    TRY(spend(weight(from)));
    Cbor::List values;
    for (const auto& [key, value] : map->entries()) values.push_back(value);
    return keep(std::move(values));
  }

  // The work of copying a value.
  static size_t weight(const Cbor& value) {
    if (const auto* text = value.get_if<std::string>()) return 1 + text->size() / 16;
    if (const auto* bytes = value.get_if<Cbor::ByteString>()) return 1 + bytes->bytes.size() / 16;
    size_t sum = 1;
    if (const auto* list = value.get_if<Cbor::List>()) {
      for (const Cbor& item : *list) sum += weight(item);
    }
    if (const auto* map = value.get_if<Cbor::Map>()) {
      for (const auto& [key, item] : map->entries()) sum += weight(item);
    }
    return sum;
  }

  const Cbor* keep(Cbor value) { return &made_.emplace_back(std::move(value)); }

  size_t work_ = 0;
  std::deque<Cbor> made_;  // the values that selectors have created
};

}  // namespace

Result<Selector> Selector::parse(std::string_view text) { return SelectorParser(text).parse(); }

Statement Statement::equal(std::string_view selector, Cbor value) {
  auto parsed = Selector::parse(selector);
  INVARIANT(parsed, "static jq selector path is valid");
  return {Kind::kEqual, std::move(*parsed), std::move(value), {}};
}

Statement Statement::any_of(std::vector<Statement> statements) {
  return {Kind::kOr, {}, {}, std::move(statements)};
}

Result<Statement> Statement::from_cbor(const Cbor& cbor) {
  const auto* parts = cbor.get_if<Cbor::List>();
  const auto* name = parts && !parts->empty() ? parts->front().get_if<std::string>() : nullptr;
  if (!name) return invalid("a statement is not a list that begins with an operator");
  const auto* const found = std::ranges::find(kOperators, *name);
  if (found == kOperators.end()) {
    return invalid(fmt::format("unknown operator {}", quoted_text(*name)));
  }
  Statement statement{static_cast<Kind>(found - kOperators.begin()), {}, {}, {}};
  const auto wrong_operands = [&] {
    return invalid(fmt::format("wrong operands of {}", quoted_text(*name)));
  };
  switch (statement.kind) {
    case Kind::kAnd:
    case Kind::kOr: {
      const auto* list = parts->size() == 2 ? (*parts)[1].get_if<Cbor::List>() : nullptr;
      if (!list) return wrong_operands();
      for (const Cbor& inner : *list) statement.inner.push_back(TRY(from_cbor(inner)));
      return statement;
    }
    case Kind::kNot:
      if (parts->size() != 2) return wrong_operands();
      statement.inner.push_back(TRY(from_cbor((*parts)[1])));
      return statement;
    default:
      break;
  }
  const auto* selector = parts->size() == 3 ? (*parts)[1].get_if<std::string>() : nullptr;
  if (!selector) return wrong_operands();
  statement.selector = TRY(Selector::parse(*selector));
  const Cbor& operand = (*parts)[2];
  switch (statement.kind) {
    case Kind::kAll:
    case Kind::kAny:
      statement.inner.push_back(TRY(from_cbor(operand)));
      return statement;
    case Kind::kLike:
      if (!operand.get_if<std::string>()) return wrong_operands();
      break;
    case Kind::kEqual:
    case Kind::kNotEqual:
      break;
    default:
      if (!operand.get_if<Cbor::Integer>() && !operand.get_if<double>()) return wrong_operands();
  }
  statement.value = operand;
  return statement;
}

Cbor Statement::to_cbor() const {
  Cbor::List parts;
  parts.emplace_back(std::string(kOperators[std::to_underlying(kind)]));
  switch (kind) {
    case Kind::kAnd:
    case Kind::kOr:
      parts.push_back(policy_to_cbor(inner));
      break;
    case Kind::kNot:
      parts.push_back(inner.front().to_cbor());
      break;
    case Kind::kAll:
    case Kind::kAny:
      parts.emplace_back(selector.text);
      parts.push_back(inner.front().to_cbor());
      break;
    default:
      parts.emplace_back(selector.text);
      parts.push_back(value);
  }
  return parts;
}

Result<Policy> policy_from_cbor(const Cbor& cbor) {
  const auto* list = cbor.get_if<Cbor::List>();
  if (!list) return invalid("the policy is not a list");
  Policy policy;
  for (const Cbor& statement : *list) policy.push_back(TRY(Statement::from_cbor(statement)));
  return policy;
}

Cbor policy_to_cbor(const Policy& policy) {
  Cbor::List list;
  for (const Statement& statement : policy) list.push_back(statement.to_cbor());
  return list;
}

Result<> check_policy(const Policy& policy, const Cbor& arguments) {
  Evaluation evaluation;
  for (const Statement& statement : policy) {
    if (!TRY(evaluation.holds(statement, arguments))) {
      return invalid(fmt::format("predicate failed: {}", statement.to_cbor().debug_text()));
    }
  }
  return {};
}

}  // namespace kelbrant::authz
