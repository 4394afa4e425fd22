#include "inference/local/character_map.h"

#include <memory>

#include <unicode/brkiter.h>
#include <unicode/utext.h>

#include "base/text/base64.h"
#include "base/text/utf8.h"

namespace kelbrant::inference {

kelbrant::Result<CharacterMap, std::string> CharacterMap::parse(std::string_view base64) {
  const auto broken = [] { return fail(std::string("the precompiled_charsmap is damaged")); };
  const auto bytes = from_base64(base64);
  if (!bytes || bytes->size() < sizeof(uint32_t)) return broken();
  const auto size = load_le<uint32_t>(bytes->data());
  if (size % sizeof(uint32_t) != 0 || size > bytes->size() - sizeof size) return broken();
  CharacterMap map;
  for (size_t at = 0; at < size; at += sizeof(uint32_t)) {
    map.trie_.push_back(load_le<uint32_t>(bytes->data() + sizeof size + at));
  }
  map.texts_ = bytes->substr(sizeof size + size);
  if (map.trie_.empty() || !is_utf8(map.texts_)) return broken();
  return map;
}

// The replacement for the shortest key that `characters` begin with, even if more of them follow.
std::optional<std::string_view> CharacterMap::replacement_of(std::string_view characters) const {
  const auto offset = [](uint32_t unit) -> size_t { return (unit >> 10) << ((unit & 0x200) >> 6); };
  size_t node = offset(trie_[0]);
  for (const char c : characters) {
    const auto label = static_cast<uint8_t>(c);
    node ^= label;
    if (label == 0 || node >= trie_.size()) return std::nullopt;
    const uint32_t unit = trie_[node];
    if ((unit & 0x800000FF) != label) return std::nullopt;
    node ^= offset(unit);
    const bool ends_key = (unit & 0x100) != 0;
    if (!ends_key) continue;
    if (node >= trie_.size()) return std::nullopt;
    const size_t at = trie_[node] & 0x7FFFFFFF;
    if (at >= texts_.size()) return std::nullopt;
    return std::string_view(texts_).substr(at, texts_.find('\0', at) - at);
  }
  return std::nullopt;
}

std::string CharacterMap::normalize(std::string_view text) const {
  UErrorCode status = U_ZERO_ERROR;
  const std::unique_ptr<icu::BreakIterator> ends(
      icu::BreakIterator::createCharacterInstance(icu::Locale::getRoot(), status));
  UText view = UTEXT_INITIALIZER;
  utext_openUTF8(&view, text.data(), static_cast<int64_t>(text.size()), &status);
  INVARIANT(U_SUCCESS(status), "ICU can split a text into characters");
  ends->setText(&view, status);

  std::string out;
  out.reserve(text.size());
  size_t begin = 0;
  for (int32_t next; (next = ends->next()) != icu::BreakIterator::DONE;) {
    // A grapheme cluster can be several characters, which are then replaced as one.
    std::string_view cluster = text.substr(begin, static_cast<size_t>(next) - begin);
    begin = static_cast<size_t>(next);
    constexpr size_t kLongestReplacedWhole = 5;
    if (cluster.size() <= kLongestReplacedWhole) {
      if (const auto replacement = replacement_of(cluster)) {
        out += *replacement;
        continue;
      }
    }
    while (!cluster.empty()) {
      std::string_view rest = cluster;
      take_code_point(rest);
      const std::string_view character = cluster.substr(0, cluster.size() - rest.size());
      out += replacement_of(character).value_or(character);
      cluster = rest;
    }
  }
  utext_close(&view);
  return out;
}

}  // namespace kelbrant::inference
