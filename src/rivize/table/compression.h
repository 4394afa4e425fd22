// The codecs of table blocks and spilled values. May be called from any thread.

#pragma once

#include <cstdint>

#include "base/bytes.h"
#include "rivize/config.h"
#include "rivize/error.h"

namespace kelbrant::rivize {

constexpr bool is_known(Compression compression) { return compression <= Compression::kDeflate; }

// Bytes in the form in which they are stored.
struct Stored {
  Compression compression = Compression::kNone;
  ByteView bytes;
};

// The compressed bytes, in `buffer`, if they are shorter; else the raw ones.
Result<Stored> compress(Compression compression, ByteView raw, Bytes& buffer);

// Replaces the content of `raw`; false if the bytes do not expand to `raw_size`. That size comes
// from a file, so it is checked before memory is allocated for it.
Result<bool> decompress(Stored stored, uint64_t raw_size, Bytes& raw);

}  // namespace kelbrant::rivize
