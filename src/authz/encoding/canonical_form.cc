#include "authz/encoding/canonical_form.h"

#include <string>
#include <string_view>

#include "authz/encoding/canonical_json.h"
#include "base/text/normal_form.h"

namespace kelbrant::authz {
namespace {

constexpr std::string_view kByteOrderMark = "\xef\xbb\xbf";

// Turns line ends into LF, and removes blanks at the ends of lines and empty lines at the end.
std::string trim_lines(std::string text) {
  size_t size = 0;
  size_t kept = 0;  // the same without the blanks at the end
  char previous = 0;
  for (const char c : text) {
    if (c != '\r' && c != '\n') {
      text[size++] = c;
      if (c != ' ' && c != '\t') kept = size;
    } else if (c == '\r' || previous != '\r') {
      text[kept++] = '\n';
      size = kept;
    }
    previous = c;
  }
  text.resize(kept);
  text.resize(text.find_last_not_of('\n') + 1);
  return text;
}

std::string canonical_text(ByteView raw) {
  if (raw.starts_with(kByteOrderMark)) raw.remove_prefix(kByteOrderMark.size());
  return trim_lines(to_nfc(raw));
}

}  // namespace

Bytes canonicalize(MediaClass media_class, ByteView raw) {
  switch (media_class) {
    case MediaClass::kText:
      return canonical_text(raw);
    case MediaClass::kJson:
    case MediaClass::kMessage:
      return canonical_json(raw).value_or(Bytes(raw));
    case MediaClass::kBinary:
      break;
  }
  return Bytes(raw);
}

}  // namespace kelbrant::authz
