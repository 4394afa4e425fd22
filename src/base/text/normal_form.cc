#include "base/text/normal_form.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <numeric>
#include <utility>
#include <vector>

#include <unicode/bytestream.h>
#include <unicode/normalizer2.h>
#include <unicode/uchar.h>

#include "base/bytes.h"
#include "base/result.h"
#include "base/text/utf8.h"

namespace kelbrant {
namespace {

using GetNormalizer = const icu::Normalizer2*(UErrorCode&);

const icu::Normalizer2& normalizer(GetNormalizer* get) {
  UErrorCode status = U_ZERO_ERROR;
  const icu::Normalizer2* const found = get(status);
  INVARIANT(U_SUCCESS(status), "ICU has its normalization data");
  return *found;
}

bool is_ascii(std::string_view text) {
  uint64_t bits = 0;
  for (; text.size() >= 8; text.remove_prefix(8)) bits |= load_le<uint64_t>(text.data());
  for (const char c : text) bits |= static_cast<uint8_t>(c);
  return (bits & 0x8080'8080'8080'8080) == 0;
}

// A run of successive combining marks, each fully decomposed.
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

  // A counting sort, which takes linear time: a run may be as long as the document.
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
std::string order_marks(std::string_view text, const icu::Normalizer2& decomposer) {
  constexpr char32_t kFirstMark = 0x300;
  std::string ordered;
  ordered.reserve(text.size());
  MarkRun run;
  while (!text.empty()) {
    const auto is_other = [](char c) { return static_cast<uint8_t>(c) >= 0x80; };
    const size_t ascii = std::ranges::find_if(text, is_other) - text.begin();
    if (ascii > 0) {
      run.move_to(ordered);
      ordered.append(text, 0, ascii);
      text.remove_prefix(ascii);
      continue;
    }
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

}  // namespace

bool is_nfc(std::string_view text) {
  if (is_ascii(text)) return true;
  if (!is_utf8(text)) return false;
  const icu::Normalizer2& nfc = normalizer(icu::Normalizer2::getNFCInstance);
  UErrorCode status = U_ZERO_ERROR;
  // The full test sorts marks by insertion, so a long run that is out of order would keep it busy
  // for minutes. The quick one refuses such a run in a single pass.
  const auto units = icu::UnicodeString::fromUTF8({text.data(), static_cast<int32_t>(text.size())});
  const UNormalizationCheckResult quick = nfc.quickCheck(units, status);
  if (quick != UNORM_MAYBE) return quick == UNORM_YES && U_SUCCESS(status);
  return nfc.isNormalized(units, status) && U_SUCCESS(status);
}

std::string to_normal_form(std::string_view raw, NormalForm form) {
  if (is_ascii(raw)) return std::string(raw);
  using icu::Normalizer2;
  const bool is_plainer = form == NormalForm::kKC || form == NormalForm::kKD;
  const Normalizer2& decomposer =
      normalizer(is_plainer ? Normalizer2::getNFKDInstance : Normalizer2::getNFDInstance);
  const Normalizer2& composer =
      normalizer(is_plainer ? Normalizer2::getNFKCInstance : Normalizer2::getNFCInstance);
  const bool composes = form == NormalForm::kC || form == NormalForm::kKC;
  const std::string text = order_marks(raw, decomposer);
  std::string normal;
  normal.reserve(text.size());
  icu::StringByteSink sink(&normal);
  UErrorCode status = U_ZERO_ERROR;
  (composes ? composer : decomposer).normalizeUTF8(0, text, sink, /*edits=*/nullptr, status);
  INVARIANT(U_SUCCESS(status), "well-formed text can be normalized");
  return normal;
}

}  // namespace kelbrant
