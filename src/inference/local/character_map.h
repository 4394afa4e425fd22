// Replacements of characters, compiled into a trie by SentencePiece when a model is trained:
//
//   u32 size of the trie in bytes | the trie: u32 units of a double array | texts that end in a
//   zero
//
// in little-endian order, all of it in Base64.

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/bytes.h"
#include "base/result.h"

namespace kelbrant::inference {

class CharacterMap {
 public:
  static kelbrant::Result<CharacterMap, std::string> parse(std::string_view base64);

  std::string normalize(std::string_view text) const;

 private:
  std::optional<std::string_view> replacement_of(std::string_view characters) const;

  std::vector<uint32_t> trie_;
  Bytes texts_;
};

}  // namespace kelbrant::inference
