// Content identifiers (CIDs, version 1): the name of some bytes, made from their hash. They
// identify packs and delegations.
//
// A CID is written as bytes, or as text in lower-case base32. Both readers accept only the
// canonical form, so that nothing has two names.

#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/bytes.h"
#include "base/result.h"

namespace kelbrant {

enum class CidError : uint8_t {
  kInvalid,
  kNotCanonical,  // a CID, but written in another way: in another alphabet, or with more behind it
};

struct Cid {
  // The encoding of the named bytes.
  enum class Codec : uint64_t { kRaw = 0x55, kDagCbor = 0x71 };
  enum class Hash : uint64_t { kSha2_256 = 0x12, kBlake3 = 0x1e };

  static constexpr size_t kMaxDigestSize = 64;

  static Result<Cid, CidError> from_bytes(ByteView bytes);
  static Result<Cid, CidError> from_text(std::string_view text);

  Bytes to_bytes() const;
  std::string to_text() const { return text_of(to_bytes()); }
  // Of any bytes, also of some that are no CID: a row from another node may hold such.
  static std::string text_of(ByteView bytes);

  bool operator==(const Cid&) const = default;

  Codec codec{};
  Hash hash{};
  Bytes digest;
};

}  // namespace kelbrant
