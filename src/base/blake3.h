// BLAKE3, the cryptographic hash behind derived identifiers, digests in keys and content ids.

#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string_view>

#include "base/bytes.h"

namespace kelbrant {

using Blake3Digest = std::array<uint8_t, 32>;
using Blake3Key = std::array<uint8_t, 32>;

Blake3Digest blake3(ByteView input);
Blake3Digest blake3_keyed(const Blake3Key& key, ByteView input);
Blake3Key blake3_derive_key(std::string_view context, ByteView key_material);

// The same for input that comes in pieces, or output of another length. It allocates nothing.
class Blake3 {
 public:
  Blake3();
  static Blake3 keyed(const Blake3Key& key);
  static Blake3 derive_key(std::string_view context);

  Blake3& update(ByteView input);

  // Of the input so far; more may follow. A shorter output is the beginning of a longer one.
  Blake3Digest finalize() const;
  void finalize_into(std::span<uint8_t> output) const;
};

}  // namespace kelbrant
