#include "base/hash/cid.h"

#include <cctype>

#include "base/testing/test.h"
#include "base/text/hex.h"

namespace kelbrant {
namespace {

TEST(Cid, HasOneFormInBytesAndOneAsText) {
  const Cid raw{Cid::Codec::kRaw, Cid::Hash::kBlake3, Bytes(32, '\0')};
  const Bytes bytes = hex_bytes("01 55 1e 20") + raw.digest;
  const std::string text = "bafkr4iaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaa";
  EXPECT_EQ(raw.to_bytes(), bytes);
  EXPECT_EQ(raw.to_text(), text);
  EXPECT_EQ(Cid::from_bytes(bytes), raw);
  EXPECT_EQ(Cid::from_text(text), raw);
  EXPECT_EQ(Cid::text_of("\x01"), "bae");  // no CID

  const std::string cbor = "bafyreidk2vwtheopohfoxhvg27mucu3q3s7yqlib4eoeh6a7tcaqfk2w34";
  const auto parsed = Cid::from_text(cbor);
  ASSERT_TRUE(parsed);
  EXPECT_EQ(parsed->codec, Cid::Codec::kDagCbor);
  EXPECT_EQ(parsed->hash, Cid::Hash::kSha2_256);
  EXPECT_EQ(parsed->to_text(), cbor);
}

TEST(Cid, RefusesEveryOtherForm) {
  const Cid cid{Cid::Codec::kRaw, Cid::Hash::kBlake3, Bytes(32, 'x')};
  const Bytes bytes = cid.to_bytes();
  const std::pair<Bytes, CidError> binary[] = {
      {"", CidError::kInvalid},
      {bytes.substr(0, 35), CidError::kInvalid},
      {hex_bytes("02") + bytes.substr(1), CidError::kInvalid},
      {hex_bytes("01 55 1e 41") + Bytes(65, 'x'), CidError::kInvalid},
      {bytes + "x", CidError::kNotCanonical},
      {hex_bytes("81 00") + bytes.substr(1), CidError::kNotCanonical},
  };
  for (const auto& [form, error] : binary) {
    EXPECT_EQ(Cid::from_bytes(form).error(), error) << to_hex(form);
  }

  const std::string text = cid.to_text();
  std::string upper = text;
  for (char& letter : upper) letter = static_cast<char>(std::toupper(letter));
  std::string loose_bits = text;
  ++loose_bits.back();
  const std::pair<std::string, CidError> texts[] = {
      {"", CidError::kInvalid},
      {"z" + text.substr(1), CidError::kInvalid},
      {text.substr(0, 50), CidError::kInvalid},
      {text + "=", CidError::kInvalid},
      {upper, CidError::kNotCanonical},
      {text + "a", CidError::kNotCanonical},
      {loose_bits, CidError::kNotCanonical},
  };
  for (const auto& [form, error] : texts) EXPECT_EQ(Cid::from_text(form).error(), error) << form;
}

}  // namespace
}  // namespace kelbrant
