#include "authz/encoding/canonical_json.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <ranges>
#include <utility>
#include <vector>

#include <fmt/core.h>
#include <nlohmann/json.hpp>

#include "base/text/text.h"

namespace kelbrant::authz {
namespace {

constexpr size_t kMaxLevels = 127;

// Names are compared by their UTF-16 code units. In UTF-8 these have the same order, except that
// characters beyond U+FFFF (0xF0 and above) come before U+E000 to U+FFFF (0xEE and 0xEF).
bool comes_before(std::string_view a, std::string_view b) {
  const auto weight = [](char c) {
    const auto byte = static_cast<uint8_t>(c);
    return byte == 0xee || byte == 0xef ? byte + 0x10 : byte;
  };
  return std::ranges::lexicographical_compare(a, b, {}, weight, weight);
}

// Writes the values as the parser meets them. Only when an object ends are its members put in
// order, if they were not.
class Writer final : public nlohmann::json_sax<nlohmann::json> {
 public:
  explicit Writer(bool keeps_digits) : keeps_digits_(keeps_digits) {}

  std::string take() { return std::move(out_); }

  bool null() override { return append("null"); }
  bool boolean(bool value) override { return append(value ? "true" : "false"); }

  bool number_integer(int64_t value) override {
    return append_integer(std::to_string(value), static_cast<double>(value));
  }
  bool number_unsigned(uint64_t value) override {
    return append_integer(std::to_string(value), static_cast<double>(value));
  }
  bool number_float(double value, const std::string& text) override {
    const bool is_integer = text.find_first_of(".eE") == text.npos;  // of more than 64 bits
    return is_integer ? append_integer(text, value) : append_double(value);
  }

  bool string(std::string& value) override {
    separate();
    append_quoted(value);
    return true;
  }
  bool binary(nlohmann::json::binary_t&) override { return false; }

  bool start_array(size_t) override { return open('['); }
  bool start_object(size_t) override { return open('{'); }

  bool key(std::string& name) override {
    separate();
    levels_.back().push_back({names_.size(), name.size(), out_.size()});
    names_ += name;
    append_quoted(name);
    out_ += ':';
    return true;
  }

  bool end_array() override { return close(']'); }
  bool end_object() override {
    order(levels_.back());
    return close('}');
  }

  bool parse_error(size_t, const std::string&, const nlohmann::json::exception&) override {
    return false;
  }

 private:
  struct Member {
    size_t name_begin;
    size_t name_size;
    size_t begin;  // in the output
    size_t size = 0;
  };

  bool open(char bracket) {
    separate();
    out_ += bracket;
    levels_.emplace_back();
    return levels_.size() <= kMaxLevels;
  }
  bool close(char bracket) {
    out_ += bracket;
    levels_.pop_back();
    return true;
  }

  // Each value but the first of its list follows a comma.
  void separate() {
    if (!out_.empty() && !std::string_view("[{:").contains(out_.back())) out_ += ',';
  }

  bool append(std::string_view text) {
    separate();
    out_ += text;
    return true;
  }

  bool append_integer(const std::string& digits, double value) {
    return keeps_digits_ ? append(digits) : append_double(value);
  }

  // As ECMAScript writes it.
  bool append_double(double value) {
    const double size = std::abs(value);
    if (size == 0) return append("0");
    if (size >= 1e-6 && size < 1e21) return append(plain_float(value));
    std::string text = debug_float(value);
    if (size > 1) text.insert(text.find('e') + 1, "+");
    return append(text);
  }

  void append_quoted(std::string_view text) {
    constexpr std::string_view kEscaped = "\b\t\n\f\r\"\\";
    constexpr std::string_view kEscapeLetters = "btnfr\"\\";
    out_ += '"';
    for (const char c : text) {
      if (const size_t at = kEscaped.find(c); at != kEscaped.npos) {
        out_ += {'\\', kEscapeLetters[at]};
      } else if (static_cast<uint8_t>(c) < 0x20) {
        out_ += fmt::format("\\u{:04x}", c);
      } else {
        out_ += c;
      }
    }
    out_ += '"';
  }

  // Sorts the members of the object that ends the output, and drops earlier ones of equal names.
  void order(std::vector<Member>& members) {
    if (members.empty()) return;
    const auto name = [this](const Member& member) {
      return std::string_view(names_).substr(member.name_begin, member.name_size);
    };
    const auto is_misplaced = [&](const Member& a, const Member& b) {
      return !comes_before(name(a), name(b));
    };
    const size_t names_begin = members.front().name_begin;
    const size_t begin = members.front().begin;
    if (std::ranges::adjacent_find(members, is_misplaced) != members.end()) {
      size_t end = out_.size();
      for (Member& member : members | std::views::reverse) {
        member.size = end - member.begin;
        end = member.begin - 1;  // before the comma
      }
      std::ranges::stable_sort(members, comes_before, name);
      std::string ordered;
      ordered.reserve(out_.size() - begin);
      for (size_t i = 0; i < members.size(); ++i) {
        if (i + 1 < members.size() && name(members[i]) == name(members[i + 1])) continue;
        if (!ordered.empty()) ordered += ',';
        ordered += std::string_view(out_).substr(members[i].begin, members[i].size);
      }
      out_.replace(begin, out_.npos, ordered);
    }
    names_.resize(names_begin);
  }

  const bool keeps_digits_;
  std::string out_;
  std::string names_;                        // of the members of all open objects, unescaped
  std::vector<std::vector<Member>> levels_;  // of the open objects; none in an array
};

}  // namespace

std::optional<std::string> canonical_json(std::string_view text, bool keeps_digits) {
  // The parser would skip a byte order mark, and stop at a zero byte.
  if (text.starts_with("\xef\xbb\xbf") || text.contains('\0')) return std::nullopt;
  Writer writer(keeps_digits);
  if (!nlohmann::json::sax_parse(text, &writer)) return std::nullopt;
  return writer.take();
}

}  // namespace kelbrant::authz
