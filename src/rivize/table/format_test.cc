#include "rivize/table/format.h"

#include "base/hash/hash.h"
#include "base/testing/test.h"
#include "rivize/common/record.h"
#include "rivize/table/bloom.h"

namespace kelbrant::rivize {
namespace {

Bytes frame_of(int compression, ByteView raw) {
  Bytes framed;
  Bytes buffer;
  must(append_frame(framed, static_cast<Compression>(compression), raw, buffer));
  return framed;
}

// The raw block, or the error's text.
std::string unframed(ByteView framed) {
  Bytes buffer;
  const Result<ByteView> raw = read_frame(framed, buffer);
  return raw ? Bytes(*raw) : raw.error().message();
}

Bytes forged_frame(uint8_t compression, ByteView stored, uint32_t raw_size) {
  Bytes framed = frame_of(0, stored);
  framed[0] = static_cast<char>(compression);
  store_le(&framed[5], raw_size);
  return framed;
}

TEST(Entry, HasItsKnownBytes) {
  Bytes bytes;
  append_record(bytes, {"", "", 1});
  append_record(bytes, {"k", "", 300, -1, true, true});
  append_spilled_record(bytes, {"k", "value", 2}, 9);
  EXPECT_EQ(bytes, hex_bytes("00 00 00 01  13 01 00 ac02 01 6b  04 01 05 02 6b 0900000000000000"));
}

TEST(Frame, EveryCodecReadsBackAndIsUsedOnlyWhereItPays) {
  const Bytes repetitive(1 << 20, 'x');  // as far as the codecs can shrink anything
  for (int compression = 0; compression <= 5; ++compression) {
    const Bytes framed = frame_of(compression, repetitive);
    EXPECT_EQ(framed[0], compression);
    EXPECT_TRUE(unframed(framed + "trailing") == repetitive) << compression;
    EXPECT_EQ(frame_of(compression, "abc"), hex_bytes("00 03000000 03000000 c2412435 616263"));
    EXPECT_EQ(frame_of(compression, ""), Bytes(13, '\0'));
  }
}

TEST(Frame, EachIdStandsForItsCodecsPlainFormat) {
  const std::pair<uint8_t, std::string_view> cases[] = {
      {1, "03 08 616263"},
      {2, "30 616263"},
      {3, "28b52ffd 00 00 190000 616263"},  // without its size
      {4, "30 616263"},
      {5, "4b4c4a0600"},
  };
  for (const auto& [compression, digits] : cases) {
    EXPECT_EQ(unframed(forged_frame(compression, hex_bytes(digits), 3)), "abc");
    for (const uint32_t size : {4u, 0xffffffffu}) {
      EXPECT_EQ(unframed(forged_frame(compression, hex_bytes(digits), size)),
                "corruption: block: raw length mismatch");
    }
  }
}

TEST(SpilledValue, AForgedSizeReservesNoMemory) {
  const Bytes stored(32 << 20, 'x');  // zstd could make a tebibyte of this many
  const ValueHeader header{crc32(stored), Compression::kZstd, stored.size()};
  Bytes value;
  EXPECT_EQ(error_text(header.unpack(stored, uint64_t{1} << 40, value)),
            "corruption: sst: corruption detected");
}

TEST(Frame, NamesItsDamage) {
  const Bytes sound = frame_of(0, "abc");
  const std::pair<Bytes, std::string_view> cases[] = {
      {sound.substr(0, 12), "corruption: block: short header"},
      {'\x06' + sound.substr(1, 12), "corruption: block: bad algorithm 6"},
      {sound.substr(0, 15), "corruption: block: truncated payload"},
      {sound.substr(0, 15) + 'x', "corruption: block: checksum mismatch"},
      {forged_frame(0, "abc", 2), "corruption: block: raw length mismatch"},
      {forged_frame(1, "\x03\xff", 3), "corruption: snappy decompress: "},
      {forged_frame(2, "\xff\xff", 3), "corruption: lz4 decompress: "},
      {forged_frame(3, "\xff\xff", 3), "corruption: zstd decompress: "},
      {forged_frame(5, "\xff\xff", 3), "io error: "},
  };
  for (const auto& [framed, error] : cases)
    EXPECT_THAT(unframed(framed), testing::StartsWith(error));
}

TEST(Bloom, IsSizedByKeysAndRate) {
  const struct {
    uint64_t keys;
    double rate;
    std::string_view bits_and_probes;
    size_t words;
  } cases[] = {
      {10, 0.01, "d84c 07", 154},    {4096, 0.01, "ddb202 07", 614}, {10, 0, "d84c 07", 154},
      {10, 1, "d84c 07", 154},       {10, -0.2, "d84c 07", 154},     {10, 0.999, "40 01", 1},
      {10, 1e-12, "8bcc03 1e", 921},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(Bloom(c.keys, c.rate).encode(),
              hex_bytes(c.bits_and_probes) + Bytes(c.words * 8, '\0') + '\x01')
        << c.rate;
  }
}

TEST(Bloom, DecodingChecksWhatItReads) {
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"", "corruption: bloom: truncated"},
      {"40 01 00000000000000", "corruption: bloom: truncated"},
      {"ffffffffffffffffff01 01", "corruption: bloom: truncated"},
      {"40 01 0000000000000000 02", "corruption: bloom: unknown hash id 2"},
  };
  for (const auto& [digits, error] : cases) {
    EXPECT_EQ(error_text(Bloom::decode(hex_bytes(digits))), error);
  }
  // Neither no bits nor endless probes keep it from answering.
  for (const auto digits : {"00 07 01", "40 ffffffffffffffff7f ffffffffffffffff 01"}) {
    EXPECT_TRUE(must(Bloom::decode(hex_bytes(digits))).may_contain("k", xxh3("k")));
  }
}

}  // namespace
}  // namespace kelbrant::rivize
