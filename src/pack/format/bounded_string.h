// A text that never grows beyond a number of bytes and never ends inside a character. What does not
// fit is left out.

#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace kelbrant::pack {

class BoundedString {
 public:
  explicit BoundedString(uint64_t limit) : limit_(limit) {}

  BoundedString& push(std::string_view text) {
    uint64_t size = limit_ - text_.size();
    if (size >= text.size()) {
      size = text.size();
    } else {
      while (size > 0 && is_inside_character(text[size])) --size;
    }
    text_ += text.substr(0, size);
    return *this;
  }

  // With the separator between them.
  template <typename Texts>
  BoundedString& push_joined(const Texts& texts, std::string_view separator) {
    bool first = true;
    for (const auto& text : texts) {
      if (full()) break;
      if (!first) push(separator);
      first = false;
      push(text);
    }
    return *this;
  }

  bool full() const { return text_.size() == limit_; }
  std::string take() { return std::move(text_); }

 private:
  static bool is_inside_character(char c) { return (c & 0xc0) == 0x80; }

  const uint64_t limit_;
  std::string text_;
};

}  // namespace kelbrant::pack
