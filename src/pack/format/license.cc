#include "pack/format/license.h"

#include <algorithm>
#include <iterator>
#include <unordered_map>

#include <fmt/format.h>

#include "base/text/ascii.h"

namespace kelbrant::pack {
namespace {

// Made by the build from the lists of the SPDX project.
constexpr std::string_view kLicenses[] = {
#include "pack/format/spdx_licenses.inc"
};
constexpr std::string_view kExceptions[] = {
#include "pack/format/spdx_exceptions.inc"
};

// Spellings by their lower-case form.
using Names = std::unordered_map<std::string, std::string_view>;

template <size_t N>
Names index(const std::string_view (&spellings)[N]) {
  Names names;
  for (const std::string_view spelling : spellings) names.emplace(to_lower(spelling), spelling);
  return names;
}

bool is_id_string(std::string_view text) {
  return !text.empty() && std::ranges::all_of(text, [](char c) {
    return (c >= '0' && c <= '9') || (to_lower(c) >= 'a' && to_lower(c) <= 'z') || c == '-' ||
           c == '.';
  });
}

// "LicenseRef-local" or "DocumentRef-other:LicenseRef-local".
bool is_reference(std::string_view word) {
  if (word.starts_with("DocumentRef-")) {
    const size_t colon = word.find(':');
    if (colon == word.npos || !is_id_string(word.substr(12, colon - 12))) return false;
    word.remove_prefix(colon + 1);
  }
  return word.starts_with("LicenseRef-") && is_id_string(word.substr(11));
}

}  // namespace

kelbrant::Result<std::string> canonical_license(std::string_view expression) {
  static const Names licenses = index(kLicenses);
  static const Names exceptions = index(kExceptions);

  enum class Next { kLicense, kOperator, kOperatorOrWith, kException };
  Next next = Next::kLicense;
  size_t open = 0;  // parentheses
  std::string corrected(expression);

  const auto wrong = [](size_t at, std::string_view problem) {
    return fail(Error(Error::kInvalidArgument, fmt::format("byte {}: {}", at, problem)));
  };
  for (size_t at = 0; at < expression.size();) {
    if (expression[at] == ' ') {
      ++at;
      continue;
    }
    if (expression[at] == '(') {
      if (next != Next::kLicense) return wrong(at, "an operator is missing");
      ++open;
      ++at;
      continue;
    }
    if (expression[at] == ')') {
      if (next == Next::kLicense || next == Next::kException || open == 0) {
        return wrong(at, "unexpected closing parenthesis");
      }
      --open;
      next = Next::kOperator;
      ++at;
      continue;
    }
    const size_t start = at;
    at = std::min(expression.find_first_of(" ()", at), expression.size());
    std::string_view word = expression.substr(start, at - start);
    const auto correct = [&](const Names& names) {
      const auto found = names.find(to_lower(word));
      if (found == names.end()) return false;
      corrected.replace(start, word.size(), found->second);
      return true;
    };
    switch (next) {
      case Next::kLicense:
        if (!is_reference(word)) {
          if (word.ends_with('+')) word.remove_suffix(1);
          if (!correct(licenses)) return wrong(start, "unknown license");
        }
        next = Next::kOperatorOrWith;
        break;
      case Next::kException:
        if (!correct(exceptions)) return wrong(start, "unknown exception");
        next = Next::kOperator;
        break;
      case Next::kOperator:
      case Next::kOperatorOrWith: {
        static const Names operators = {{"and", "AND"}, {"or", "OR"}, {"with", "WITH"}};
        if (!correct(operators)) return wrong(start, "an operator is missing");
        const bool with = to_lower(word) == "with";
        if (with && next == Next::kOperator) return wrong(start, "WITH must follow a license");
        next = with ? Next::kException : Next::kLicense;
        break;
      }
    }
  }
  if (next == Next::kLicense || next == Next::kException) {
    return wrong(expression.size(), "the expression ends too early");
  }
  if (open > 0) return wrong(expression.size(), "a closing parenthesis is missing");
  return corrected;
}

}  // namespace kelbrant::pack
