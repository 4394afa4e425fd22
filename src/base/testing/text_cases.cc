#include "base/testing/text_cases.h"

#include <cstdlib>
#include <fstream>
#include <vector>

#include <gtest/gtest.h>

#include "base/result.h"

namespace kelbrant {
namespace {

constexpr size_t kLineWidth = 100;

// Reads a file line by line, and notes what it should say instead.
class Lines {
 public:
  explicit Lines(const std::string& path) {
    std::ifstream file(path);
    INVARIANT(file.is_open(), "a file of text cases can be read");
    for (std::string line; std::getline(file, line);) lines_.push_back(std::move(line));
  }

  bool at_end() const { return next_ == lines_.size(); }
  int number() const { return static_cast<int>(next_) + 1; }
  const std::string& rewritten() const { return rewritten_; }

  // The lines before the next one that `stops`.
  std::string take_until(FunctionRef<bool(std::string_view)> stops) {
    std::string text;
    for (; !at_end() && !stops(lines_[next_]); ++next_) {
      if (!text.empty()) text += '\n';
      text += lines_[next_];
    }
    return text;
  }

  void note(std::string_view line) {
    rewritten_ += line;
    rewritten_ += '\n';
  }
  void keep_line() {
    if (!at_end()) note(lines_[next_++]);
  }
  void keep_until(FunctionRef<bool(std::string_view)> stops) {
    while (!at_end() && !stops(lines_[next_])) keep_line();
  }

 private:
  std::vector<std::string> lines_;
  size_t next_ = 0;
  std::string rewritten_;
};

// The place after the character at `at`, or after the whole quoted text or bracket that begins
// there.
size_t after(std::string_view text, size_t at) {
  const char first = text[at++];
  if (first == '"') {
    while (text.at(at) != '"') at += text[at] == '\\' ? 2 : 1;
    return at + 1;
  }
  if (first == '(' || first == '[' || first == '{') {
    while (text.at(at) != ')' && text[at] != ']' && text[at] != '}') at = after(text, at);
    return at + 1;
  }
  return at;
}

void wrap(std::string& out, std::string_view value, size_t indent, size_t column) {
  const size_t open = value.find_first_of("([{\"");
  if (column + value.size() <= kLineWidth || open == value.npos || value[open] == '"') {
    out += value;
    return;
  }
  const size_t close = after(value, open) - 1;
  const std::string_view pad = value[open] == '{' ? " " : "";
  const size_t begin = open + 1 + pad.size();
  const std::string_view body = value.substr(begin, close - pad.size() - begin);
  std::vector<std::string_view> items;
  for (size_t from = 0, at = 0; from < body.size(); from = at += 2) {
    while (at < body.size() && body[at] != ',') at = after(body, at);
    items.push_back(body.substr(from, at - from));
  }
  out += value.substr(0, open + 1);
  if (items.size() == 1) {
    out += pad;
    wrap(out, items.front(), indent, column + open);
    out += pad;
  } else {
    for (const std::string_view item : items) {
      out += '\n' + std::string(indent + 2, ' ');
      wrap(out, item, indent + 2, indent + 2);
      out += ',';
    }
    out += '\n' + std::string(indent, ' ');
  }
  out += value.substr(close);
}

}  // namespace

void check_text_cases(std::string_view path,
                      FunctionRef<std::string(std::string_view input)> answer) {
  const std::string file = std::string(KELBRANT_SOURCE_DIR "/").append(path);
  const bool markdown = path.ends_with(".md");
  const auto is = [](std::string_view wanted) {
    return [wanted](std::string_view line) { return line == wanted; };
  };
  const auto speaks = [](std::string_view line) { return !line.empty() && line[0] != '#'; };

  Lines lines(file);
  int cases = 0;
  for (;; ++cases) {
    if (markdown) {
      lines.keep_until(is("```cypher"));
      lines.keep_line();
    } else {
      lines.keep_until(speaks);
    }
    if (lines.at_end()) break;
    const int number = lines.number();
    const std::string input = lines.take_until(is(markdown ? "```" : "----"));
    lines.note(input);
    if (markdown) {
      lines.keep_line();
      lines.keep_until(is("```"));
    }
    lines.keep_line();
    const std::string expected = lines.take_until(is(markdown ? "```" : ""));
    std::string actual = answer(input);
    if (actual.ends_with('\n')) actual.pop_back();
    lines.note(actual);
    if (actual != expected) {
      ADD_FAILURE_AT(file.c_str(), number) << input << "\n---- expected\n"
                                           << expected << "\n---- got\n"
                                           << actual;
    }
  }
  EXPECT_GT(cases, 0) << file;
  if (std::getenv("KELBRANT_REWRITE_CASES") != nullptr) std::ofstream(file) << lines.rewritten();
}

std::string wrap_debug_text(std::string_view text) {
  std::string out;
  wrap(out, text, 0, 0);
  return out;
}

}  // namespace kelbrant
