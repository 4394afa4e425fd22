// The little of HTTP that both of its versions and the layers above them have in common.

#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <string>
#include <string_view>

#include "base/text/ascii.h"
#include "edge/metadata.h"

namespace kelbrant::edge {

inline constexpr size_t kMaxRequestHeaderBytes = 16 << 10;

struct RequestHead {
  enum class Verb { kGet, kHead, kPost, kOptions, kOther };

  static Verb verb_named(std::string_view name) {
    if (name == "GET") return Verb::kGet;
    if (name == "HEAD") return Verb::kHead;
    if (name == "POST") return Verb::kPost;
    return name == "OPTIONS" ? Verb::kOptions : Verb::kOther;
  }

  Verb verb = Verb::kOther;
  std::string path;  // without the query
  Metadata headers;
  bool over_http2 = false;
  bool too_large = false;  // some headers are left out
};

struct Field {
  std::string_view name;
  std::string_view value;

  // As HTTP/2 counts it against the limit of a header list.
  size_t weight() const { return name.size() + value.size() + 32; }
};

// The headers or the trailers of a response.
class Fields {
 public:
  static constexpr size_t kCapacity = 8;

  void add(std::string_view name, std::string_view value) { fields_.at(size_++) = {name, value}; }
  const Field* begin() const { return fields_.data(); }
  const Field* end() const { return fields_.data() + size_; }

 private:
  std::array<Field, kCapacity> fields_;
  size_t size_ = 0;
};

inline std::string_view trim_blanks(std::string_view text) {
  text.remove_prefix(std::min(text.find_first_not_of(" \t"), text.size()));
  return text.substr(0, text.find_last_not_of(" \t") + 1);
}

}  // namespace kelbrant::edge
