// A text that never grows beyond a number of bytes and never ends inside a character. What does not
// fit is left out.

#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/text/excerpt.h"

namespace kelbrant::pack {

class BoundedString {
 public:
  explicit BoundedString(uint64_t limit) : limit_(limit) {}

  BoundedString& push(std::string_view text) {
    text_ += first_bytes(text, limit_ - text_.size());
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
  const uint64_t limit_;
  std::string text_;
};

}  // namespace kelbrant::pack
