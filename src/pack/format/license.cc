#include "pack/format/license.h"

#include <algorithm>
#include <iterator>
#include <unordered_map>
#include <utility>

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

// The standard's spellings, by what others are made of.
using Names = std::unordered_map<std::string, std::string_view>;

template <size_t N>
Names index(const std::string_view (&spellings)[N], std::string (*form)(std::string_view)) {
  Names names;
  for (const std::string_view spelling : spellings) names.emplace(form(spelling), spelling);
  return names;
}

std::string_view find(const Names& names, const std::string& form) {
  const auto found = names.find(form);
  return found == names.end() ? "" : found->second;
}

bool is_digit(char c) { return c >= '0' && c <= '9'; }

// The words and numbers that tell a license from others: "apache 2.0" for "Apache-2.0" and for
// "The Apache License, Version 2.0". No two identifiers of the standard share them.
std::string telling_words(std::string_view name) {
  constexpr std::string_view kSeparators = " ,-";
  constexpr std::string_view kOthers[] = {"the", "gnu", "license", "licence", "version", "v"};
  std::string words;
  for (size_t at = 0; at < name.size();) {
    if (kSeparators.find(name[at]) != kSeparators.npos) {
      ++at;
      continue;
    }
    const bool is_number = is_digit(name[at]);
    size_t end = at + 1;
    while (end < name.size() && kSeparators.find(name[end]) == kSeparators.npos &&
           (is_number ? is_digit(name[end]) || name[end] == '.' : !is_digit(name[end]))) {
      ++end;
    }
    std::string word = to_lower(name.substr(at, end - at));
    at = end;
    // "GPLv3"
    if (!is_number && word.ends_with('v') && at < name.size() && is_digit(name[at]))
      word.pop_back();
    if (word.empty() || std::ranges::count(kOthers, word) > 0) continue;
    if (!words.empty()) words += ' ';
    words += word;
  }
  return words;
}

bool is_id_string(std::string_view text) {
  return !text.empty() && std::ranges::all_of(text, [](char c) {
    return is_digit(c) || (to_lower(c) >= 'a' && to_lower(c) <= 'z') || c == '-' || c == '.';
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

// Empty if it is none.
std::string license_by_id(std::string_view word) {
  static const Names ids = index(kLicenses, to_lower);
  if (is_reference(word)) return std::string(word);
  const bool or_later = word.ends_with('+');
  if (or_later) word.remove_suffix(1);
  const std::string_view id = find(ids, to_lower(word));
  return id.empty() ? "" : fmt::format("{}{}", id, or_later ? "+" : "");
}

// Empty if nobody can tell which license is meant.
std::string license_by_name(std::string_view name) {
  static const Names licenses = [] {
    Names all = index(kLicenses, telling_words);
    all.emplace("cc 0", "CC0-1.0");
    return all;
  }();
  const bool or_later = name.ends_with('+');
  if (or_later) name.remove_suffix(1);
  for (const std::string_view version : {"", ".0"}) {
    const std::string words = telling_words(name).append(version);
    // Who names a version of the GPL, and not those to come, means it alone.
    const std::string_view of_gpl = find(licenses, words + (or_later ? " or later" : " only"));
    if (!of_gpl.empty()) return std::string(of_gpl);
    const std::string_view id = find(licenses, words);
    if (!id.empty()) return fmt::format("{}{}", id, or_later ? "+" : "");
  }
  return "";
}

constexpr std::string_view kEndsOfWord = " ()/";

std::string_view word_at(std::string_view expression, size_t at) {
  return expression.substr(at, expression.find_first_of(kEndsOfWord, at) - at);
}

std::string_view operator_of(std::string_view word) {
  for (const std::string_view name : {"AND", "OR", "WITH"}) {
    if (equal_in_any_case(word, name)) return name;
  }
  return "";
}

// The words up to the next operator or parenthesis.
std::string_view name_at(std::string_view expression, size_t start) {
  size_t end = start;
  for (size_t at = start; at < expression.size(); ++at) {
    const std::string_view word = word_at(expression, at);
    if (!operator_of(word).empty()) break;
    at += word.size();
    if (!word.empty()) end = at;
    if (at < expression.size() && expression[at] != ' ') break;
  }
  return expression.substr(start, end - start);
}

}  // namespace

kelbrant::Result<std::string> canonical_license(std::string_view expression) {
  static const Names exceptions = index(kExceptions, to_lower);

  enum class Next { kLicense, kOperator, kOperatorOrWith, kException };
  Next next = Next::kLicense;
  size_t open = 0;  // parentheses
  std::string corrected;

  const auto wrong = [](size_t at, std::string_view problem) {
    return fail(Error(Error::kInvalidArgument, fmt::format("byte {}: {}", at, problem)));
  };
  for (size_t at = 0; at < expression.size();) {
    const bool needs_name = next == Next::kLicense || next == Next::kException;
    const size_t start = at;
    switch (expression[at]) {
      case ' ':
        corrected += expression[at++];
        continue;
      case '(':
        if (next != Next::kLicense) return wrong(at, "an operator is missing");
        ++open;
        corrected += expression[at++];
        continue;
      case ')':
        if (needs_name || open == 0) return wrong(at, "unexpected closing parenthesis");
        --open;
        next = Next::kOperator;
        corrected += expression[at++];
        continue;
      case '/':  // "MIT/Apache-2.0"
        if (needs_name) return wrong(at, "unexpected slash");
        next = Next::kLicense;
        corrected += corrected.ends_with(' ') ? "OR" : " OR";
        if (!expression.substr(++at).starts_with(' ')) corrected += ' ';
        continue;
      default:
        break;
    }
    const std::string_view word = word_at(expression, at);
    at += word.size();
    switch (next) {
      case Next::kLicense: {
        std::string license = license_by_id(word);
        const std::string_view name = name_at(expression, start);
        // "MIT License" begins with an identifier, too.
        if (license.empty() || name != word) {
          std::string named = license_by_name(name);
          if (!named.empty()) {
            license = std::move(named);
            at = start + name.size();
          }
        }
        if (license.empty()) return wrong(start, "unknown license");
        corrected += license;
        next = Next::kOperatorOrWith;
        break;
      }
      case Next::kException: {
        const std::string_view exception = find(exceptions, to_lower(word));
        if (exception.empty()) return wrong(start, "unknown exception");
        corrected += exception;
        next = Next::kOperator;
        break;
      }
      case Next::kOperator:
      case Next::kOperatorOrWith: {
        const std::string_view name = operator_of(word);
        if (name.empty()) return wrong(start, "an operator is missing");
        const bool with = name == "WITH";
        if (with && next == Next::kOperator) return wrong(start, "WITH must follow a license");
        corrected += name;
        next = with ? Next::kException : Next::kLicense;
        break;
      }
    }
  }
  if (next == Next::kLicense || next == Next::kException) {
    const bool is_empty = corrected.find_first_not_of(' ') == corrected.npos;
    return wrong(expression.size(), is_empty ? "no license" : "the expression ends too early");
  }
  if (open > 0) return wrong(expression.size(), "a closing parenthesis is missing");
  return corrected;
}

}  // namespace kelbrant::pack
