#include "authz/encoding/canonical_form.h"

#include <algorithm>
#include <array>
#include <numeric>
#include <utility>
#include <vector>

#include <unicode/bytestream.h>
#include <unicode/normalizer2.h>
#include <unicode/uchar.h>

#include "authz/encoding/canonical_json.h"
#include "base/result.h"
#include "base/text/utf8.h"

namespace kelbrant::authz {
namespace {

constexpr std::string_view kByteOrderMark = "\xef\xbb\xbf";

using GetNormalizer = const icu::Normalizer2*(UErrorCode&);

const icu::Normalizer2& normalizer(GetNormalizer* get) {
  UErrorCode status = U_ZERO_ERROR;
  const icu::Normalizer2* const found = get(status);
  INVARIANT(U_SUCCESS(status), "ICU has its normalization data");
  return *found;
}

// Combining marks one after the other, taken apart as far as they can be.
class MarkRun {
 public:
  void add(char32_t character) {
    const uint32_t order = u_getCombiningClass(static_cast<UChar32>(character));
    is_ordered_ &= marks_.empty() || marks_.back().order <= order;
    marks_.push_back({character, order});
  }

  void move_to(std::string& text) {
    if (!is_ordered_) order();
    for (const Mark& mark : marks_) append_code_point(text, mark.character);
    marks_.clear();
    is_ordered_ = true;
  }

 private:
  struct Mark {
    uint32_t character : 24;
    uint32_t order : 8;
  };

  // Counts, since a run may be as long as the document.
  void order() {
    std::array<size_t, 257> places{};  // where the marks of each order begin
    for (const Mark& mark : marks_) ++places[mark.order + 1];
    std::partial_sum(places.begin(), places.end(), places.begin());
    std::vector<Mark> ordered(marks_.size());
    for (const Mark& mark : marks_) ordered[places[mark.order]++] = mark;
    marks_ = std::move(ordered);
  }

  std::vector<Mark> marks_;
  bool is_ordered_ = true;
};

// The bytes as text, each ill-formed sequence replaced by U+FFFD, with all combining marks in their
// canonical order. ICU would order them too, but takes quadratic time for a long run.
std::string order_marks(std::string_view text) {
  constexpr char32_t kFirstMark = 0x300;
  const icu::Normalizer2& decomposer = normalizer(icu::Normalizer2::getNFDInstance);
  std::string ordered;
  ordered.reserve(text.size());
  MarkRun run;
  while (!text.empty()) {
    const char32_t character = take_code_point(text);
    const auto code_point = static_cast<UChar32>(character);
    if (character < kFirstMark || decomposer.hasBoundaryBefore(code_point)) {
      run.move_to(ordered);
      append_code_point(ordered, character);
    } else if (icu::UnicodeString parts; decomposer.getDecomposition(code_point, parts)) {
      for (int32_t i = 0; i < parts.length(); i = parts.moveIndex32(i, 1)) {
        run.add(static_cast<char32_t>(parts.char32At(i)));
      }
    } else {
      run.add(character);
    }
  }
  run.move_to(ordered);
  return ordered;
}

std::string to_nfc(ByteView raw) {
  const auto is_ascii = [](char c) { return static_cast<uint8_t>(c) < 0x80; };
  if (std::ranges::all_of(raw, is_ascii)) return std::string(raw);
  const std::string text = order_marks(raw);
  std::string composed;
  composed.reserve(text.size());
  icu::StringByteSink sink(&composed);
  UErrorCode status = U_ZERO_ERROR;
  normalizer(icu::Normalizer2::getNFCInstance)
      .normalizeUTF8(0, text, sink, /*edits=*/nullptr, status);
  INVARIANT(U_SUCCESS(status), "well-formed text can be normalized");
  return composed;
}

// Ends lines with LF alone, without the blanks before it, and the text without empty lines.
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
