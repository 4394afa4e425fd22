#include "inference/prompts/template.h"

#include <algorithm>
#include <cstdint>
#include <optional>
#include <utility>
#include <vector>

#include <fmt/core.h>
#include <unicode/locid.h>
#include <unicode/unistr.h>

#include "base/text/text.h"
#include "base/text/utf8.h"
#include "inference/prompts/syntax.h"

namespace kelbrant::inference {
namespace {

constexpr size_t kMaxSteps = 1'000'000;
constexpr size_t kMaxTextBytes = 16 << 20;

using Kind = Expression::Kind;

// As Python writes a number with a fraction.
std::string python_float(double number) {
  std::string text = debug_float(number);
  const size_t exponent = text.find('e');
  if (exponent == std::string::npos) return text;
  const int power = std::stoi(text.substr(exponent + 1));
  return fmt::format("{}e{}{:02}", text.substr(0, exponent), power < 0 ? '-' : '+',
                     std::abs(power));
}

// As Python writes JSON, but without `<`: no text can end the block of data that it stands in.
// Everything else is left as it is, as small models do not understand "I don\u0027t".
void append_json(std::string& out, const Json& value) {
  if (value.is_object() || value.is_array()) {
    out += value.is_object() ? '{' : '[';
    bool first = true;
    for (const auto& [key, member] : value.items()) {
      if (!std::exchange(first, false)) out += ", ";
      if (value.is_object()) {
        append_json(out, Json(key));
        out += ": ";
      }
      append_json(out, member);
    }
    out += value.is_object() ? '}' : ']';
  } else if (value.is_number_float()) {
    out += python_float(value.get<double>());
  } else {
    for (const char c : to_text(value)) {
      if (c == '<') {
        out += "\\u003c";
      } else {
        out += c;
      }
    }
  }
}

// A value in use: a part of the context or a new one. Without either it is undefined.
class Value {
 public:
  Value(const Json& borrowed) : json_(&borrowed) {}
  Value(Json&& made) : made_(std::make_shared<Json>(std::move(made))), json_(made_.get()) {}

  static Value undefined(std::string name) {
    Value value;
    value.name_ = std::move(name);
    return value;
  }

  bool is_defined() const { return json_ != nullptr; }
  const Json& operator*() const { return *json_; }
  const Json* operator->() const { return json_; }
  const std::string& name() const { return name_; }

  // A part of this value, which keeps the whole alive.
  Value part(const Json& json) const {
    Value value(json);
    value.made_ = made_;
    return value;
  }

 private:
  Value() = default;

  std::shared_ptr<const Json> made_;
  const Json* json_ = nullptr;
  std::string name_;
};

bool is_true(const Json& value) {
  switch (value.type()) {
    case Json::value_t::null:
      return false;
    case Json::value_t::boolean:
      return value.get<bool>();
    case Json::value_t::string:
      return !value.get_ref<const std::string&>().empty();
    case Json::value_t::object:
    case Json::value_t::array:
      return !value.empty();
    default:
      return value != 0;
  }
}

class Renderer {
 public:
  explicit Renderer(const Json& context) : context_(context) {}

  TemplateResult<void> run(const Template::Block& block) {
    for (const Statement& statement : block.statements) {
      TRY(step(statement.line));
      TRY(run(statement));
    }
    return {};
  }

  std::string take() { return std::move(out_); }

 private:
  struct Variable {
    std::string name;
    Value value;
  };

  TemplateResult<void> step(uint32_t line) {
    if (++steps_ > kMaxSteps) return fail(at_line(line, "the template takes too many steps"));
    return {};
  }

  TemplateResult<void> write(uint32_t line, std::string_view text) {
    if (text.size() > kMaxTextBytes - out_.size()) {
      return fail(at_line(line, "a text of more than 16 MiB"));
    }
    out_ += text;
    return {};
  }

  TemplateResult<void> run(const Statement& statement) {
    switch (statement.kind) {
      case Statement::Kind::kText:
        return write(statement.line, statement.text);
      case Statement::Kind::kOutput: {
        const Value value = TRY(evaluate(statement.expressions[0]));
        return write(statement.line, TRY(text_of(statement.line, value)));
      }
      case Statement::Kind::kSet: {
        Value value = TRY(evaluate(statement.expressions[0]));
        const auto own =
            std::find_if(variables_.begin() + static_cast<ptrdiff_t>(scope_), variables_.end(),
                         [&](const Variable& variable) { return variable.name == statement.text; });
        if (own != variables_.end()) {
          own->value = std::move(value);
        } else {
          variables_.push_back({statement.text, std::move(value)});
        }
        return {};
      }
      case Statement::Kind::kIf:
        for (size_t i = 0; i < statement.blocks.size(); ++i) {
          const bool applies =
              i == statement.expressions.size() || TRY(test(statement.expressions[i]));
          if (applies) return run(statement.blocks[i]);
        }
        return {};
      case Statement::Kind::kFor:
        return loop(statement);
    }
    fatal("a statement has a kind");
  }

  TemplateResult<void> loop(const Statement& statement) {
    const Value items = TRY(defined(statement.expressions[0]));
    if (!items->is_array() && !items->is_object()) {
      return fail(at_line(statement.line, "only lists and objects can be looped over"));
    }
    const size_t outer_scope = std::exchange(scope_, variables_.size());
    const size_t length = items->size();
    size_t index = 0;
    for (const auto& [key, item] : items->items()) {
      TRY(step(statement.line));
      variables_.push_back({"loop", Value(Json{{"index", index + 1},
                                               {"index0", index},
                                               {"revindex", length - index},
                                               {"revindex0", length - index - 1},
                                               {"first", index == 0},
                                               {"last", index + 1 == length},
                                               {"length", length}})});
      variables_.push_back(
          {statement.text, items->is_object() ? Value(Json(key)) : items.part(item)});
      TRY(run(statement.blocks[0]));
      variables_.erase(variables_.begin() + static_cast<ptrdiff_t>(scope_), variables_.end());
      ++index;
    }
    scope_ = outer_scope;
    return {};
  }

  static TemplateResult<Value> checked(uint32_t line, Value value) {
    if (value.is_defined()) return value;
    return fail(at_line(line, fmt::format("{} is undefined", quoted_text(value.name()))));
  }

  TemplateResult<Value> defined(const Expression& expression) {
    return checked(expression.line, TRY(evaluate(expression)));
  }

  TemplateResult<bool> test(const Expression& expression) {
    return is_true(*TRY(defined(expression)));
  }

  static TemplateResult<std::string> text_of(uint32_t line, const Value& maybe) {
    const Value value = TRY(checked(line, maybe));
    switch (value->type()) {
      case Json::value_t::null:
        return "None";
      case Json::value_t::boolean:
        return value->get<bool>() ? "True" : "False";
      case Json::value_t::string:
        return value->get<std::string>();
      case Json::value_t::number_float:
        return python_float(value->get<double>());
      case Json::value_t::object:
      case Json::value_t::array:
        return fail(at_line(line, "a list or object needs the filter tojson or join"));
      default:
        return to_text(*value);
    }
  }

  TemplateResult<Value> evaluate(const Expression& expression) {
    TRY(step(expression.line));
    switch (expression.kind) {
      case Kind::kLiteral:
        return Value(expression.literal);
      case Kind::kVariable: {
        const auto found = std::find_if(
            variables_.rbegin(), variables_.rend(),
            [&](const Variable& variable) { return variable.name == expression.name; });
        if (found != variables_.rend()) return found->value;
        return member(Value(context_), expression.name);
      }
      case Kind::kMember:
        return member(TRY(defined(expression.parts[0])), expression.name);
      case Kind::kSubscript:
        return subscript(expression);
      case Kind::kFilter:
        return filter(expression);
      case Kind::kIsDefined:
        return Value(Json(TRY(evaluate(expression.parts[0])).is_defined()));
      case Kind::kIsNone:
        return Value(Json(TRY(defined(expression.parts[0]))->is_null()));
      case Kind::kNot:
        return Value(Json(!TRY(test(expression.parts[0]))));
      case Kind::kAnd:
      case Kind::kOr: {
        Value left = TRY(defined(expression.parts[0]));
        if (is_true(*left) == (expression.kind == Kind::kOr)) return left;
        return evaluate(expression.parts[1]);
      }
      case Kind::kCompare:
        return compare(expression);
    }
    fatal("an expression has a kind");
  }

  static Value member(const Value& value, const std::string& name) {
    const Json* found = find_member(*value, name);
    return found ? value.part(*found) : Value::undefined(name);
  }

  TemplateResult<Value> subscript(const Expression& expression) {
    const Value value = TRY(defined(expression.parts[0]));
    const Value key = TRY(defined(expression.parts[1]));
    if (value->is_object() && key->is_string()) return member(value, key->get<std::string>());
    if (value->is_array() && key->is_number_integer()) {
      const auto size = static_cast<int64_t>(value->size());
      int64_t index = key->get<int64_t>();
      if (index < 0) index += size;
      if (index >= 0 && index < size) return value.part((*value)[static_cast<size_t>(index)]);
      return Value::undefined(to_text(*key));
    }
    return fail(at_line(expression.line, "no such subscript for this value"));
  }

  TemplateResult<Value> compare(const Expression& expression) {
    const Value left = TRY(defined(expression.parts[0]));
    const Value right = TRY(defined(expression.parts[1]));
    const std::string& name = expression.name;
    if (name == "==") return Value(Json(*left == *right));
    if (name == "!=") return Value(Json(*left != *right));
    if (name == "in") {
      if (right->is_array()) {
        // Searching a list costs a step for each item.
        steps_ += right->size();
        return Value(Json(std::ranges::count(*right, *left) > 0));
      }
      if (left->is_string() && right->is_object()) {
        return Value(Json(right->contains(left->get_ref<const std::string&>())));
      }
      if (left->is_string() && right->is_string()) {
        return Value(Json(
            right->get_ref<const std::string&>().contains(left->get_ref<const std::string&>())));
      }
      return fail(at_line(expression.line, "only lists, objects and texts contain something"));
    }
    if (!(left->is_number() && right->is_number()) && !(left->is_string() && right->is_string())) {
      return fail(at_line(expression.line, "only numbers, or texts, have an order"));
    }
    const bool holds = name == "<"    ? *left < *right
                       : name == "<=" ? *left <= *right
                       : name == ">"  ? *left > *right
                                      : *left >= *right;
    return Value(Json(holds));
  }

  TemplateResult<Value> filter(const Expression& expression) {
    const std::string& name = expression.name;
    const uint32_t line = expression.line;
    Value value = TRY(evaluate(expression.parts[0]));
    if (name == "default") {
      const bool also_false = expression.parts.size() > 2 && TRY(test(expression.parts[2]));
      if (value.is_defined() && !(also_false && !is_true(*value))) return value;
      if (expression.parts.size() < 2) return Value(Json(""));
      return evaluate(expression.parts[1]);
    }
    value = TRY(checked(line, std::move(value)));
    if (name == "length") {
      if (value->is_array() || value->is_object()) return Value(Json(value->size()));
      if (!value->is_string()) return fail(at_line(line, "a number has no length"));
      return Value(Json(std::ranges::count_if(value->get_ref<const std::string&>(),
                                              [](char c) { return (c & 0xc0) != 0x80; })));
    }
    if (name == "tojson") {
      std::string text;
      append_json(text, *value);
      return made_text(line, std::move(text));
    }
    if (name == "join") {
      if (!value->is_array()) return fail(at_line(line, "only lists can be joined"));
      std::string between;
      if (expression.parts.size() > 1) {
        between = TRY(text_of(line, TRY(evaluate(expression.parts[1]))));
      }
      std::string text;
      for (const Json& item : *value) {
        TRY(step(line));
        if (&item != &value->front()) text += between;
        text += TRY(text_of(line, Value(item)));
        if (text.size() > kMaxTextBytes) break;
      }
      return made_text(line, std::move(text));
    }
    const std::string text = TRY(text_of(line, value));
    if (name == "trim") return Value(Json(std::string(trim_white_space(text))));
    icu::UnicodeString letters = icu::UnicodeString::fromUTF8(text);
    std::string changed;
    (name == "upper" ? letters.toUpper(icu::Locale::getRoot())
                     : letters.toLower(icu::Locale::getRoot()))
        .toUTF8String(changed);
    return made_text(line, std::move(changed));
  }

  // Creating a text costs steps by its length, or a loop could copy a long one a million times.
  TemplateResult<Value> made_text(uint32_t line, std::string text) {
    if (text.size() > kMaxTextBytes) return fail(at_line(line, "a text of more than 16 MiB"));
    steps_ += text.size() / 64;
    return Value(Json(std::move(text)));
  }

  const Json& context_;
  std::vector<Variable> variables_;
  size_t scope_ = 0;  // where the variables of the innermost loop begin
  size_t steps_ = 0;
  std::string out_;
};

}  // namespace

Template::Template(std::unique_ptr<Block> root) : root_(std::move(root)) {}
Template::Template(Template&&) noexcept = default;
Template& Template::operator=(Template&&) noexcept = default;
Template::~Template() = default;

TemplateResult<Template> Template::compile(std::string_view source) {
  return Template(std::make_unique<Block>(TRY(parse_template(source))));
}

TemplateResult<std::string> Template::render(const Json& context) const {
  Renderer renderer(context);
  TRY(renderer.run(*root_));
  return renderer.take();
}

}  // namespace kelbrant::inference
