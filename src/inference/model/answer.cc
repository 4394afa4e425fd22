#include "inference/model/answer.h"

#include <cmath>

#include "base/text/text.h"

namespace kelbrant::inference {
namespace {

constexpr std::string_view kReasoning = "<think>";
constexpr std::string_view kReasoningEnd = "</think>";

// Behind the bracket that closes the one at `begin`; nothing if none does.
size_t end_of_brackets(std::string_view text, size_t begin) {
  size_t level = 0;
  bool in_string = false;
  for (size_t at = begin; at < text.size(); ++at) {
    const char c = text[at];
    if (in_string) {
      if (c == '\\') ++at;
      if (c == '"') in_string = false;
    } else if (c == '"') {
      in_string = true;
    } else if (c == '[' || c == '{') {
      ++level;
    } else if ((c == ']' || c == '}') && --level == 0) {
      return at + 1;
    }
  }
  return std::string_view::npos;
}

}  // namespace

Json detail::meant(const Json& value) {
  if (value.is_string()) {
    const auto written = parse_json(value.get_ref<const std::string&>());
    return written && !written->is_string() ? meant(*written) : value;
  }
  if (!value.is_number_float()) return value;
  constexpr double kMostExact = int64_t{1} << 53;
  const double number = value.get<double>();
  const bool is_whole = std::abs(number) <= kMostExact && std::trunc(number) == number;
  return is_whole ? Json(static_cast<int64_t>(number)) : value;
}

std::string_view without_reasoning(std::string_view text) {
  // The prompts of some models end with the opening tag. Then it is missing here, and the closing
  // one ends a line; elsewhere it may be what the answer is about.
  if (const size_t end = text.find(kReasoningEnd); end != std::string_view::npos) {
    const std::string_view rest = text.substr(end + kReasoningEnd.size());
    const bool ends_line = rest.empty() || rest[0] == '\n' || rest[0] == '\r';
    if (ends_line && !text.substr(0, end).contains(kReasoning)) text = trim_white_space(rest);
  }
  while (trim_white_space(text).starts_with(kReasoning)) {
    const size_t end = text.find(kReasoningEnd);
    if (end == std::string_view::npos) return {};
    text = trim_white_space(text.substr(end + kReasoningEnd.size()));
  }
  return text;
}

kelbrant::Result<Json, std::string> json_in_answer(std::string_view answer) {
  const std::string_view text = without_reasoning(answer);
  auto found = parse_json(text);
  if (found) return found;
  size_t longest = 0;
  for (size_t begin = 0; (begin = text.find_first_of("[{", begin)) != std::string_view::npos;) {
    const size_t end = end_of_brackets(text, begin);
    if (end == std::string_view::npos) break;  // cut off, and so is what lies in it
    if (end - begin > longest) {
      if (auto value = parse_json(text.substr(begin, end - begin))) {
        found = std::move(value);
        longest = end - begin;
      }
    }
    begin = end;
  }
  return found;
}

}  // namespace kelbrant::inference
