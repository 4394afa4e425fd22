#include "storage/key.h"

#include "base/hash/blake3.h"
#include "base/text/hex.h"

namespace kelbrant::storage {

// The result is one byte longer than any text that is left as it is, so it equals none. It has no
// zero byte, which would end a term, but where the text has one.
void KeyText::shorten() {
  constexpr size_t kHashSize = 16;
  const Blake3Digest digest = blake3(text_);
  short_ = text_.substr(0, kLongest + 1 - 2 * kHashSize);
  short_ += to_hex(as_view(digest).substr(0, kHashSize));
}

}  // namespace kelbrant::storage
