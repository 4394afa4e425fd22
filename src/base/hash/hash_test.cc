#include "base/hash/hash.h"

#include "base/testing/test.h"

namespace kelbrant {
namespace {

TEST(Hash, HasThePublishedValues) {
  EXPECT_EQ(xxh3(""), 0x2d06800538d394c2);
  EXPECT_EQ(xxh3("abc"), 0x78af5f94892f3950);
  EXPECT_EQ(crc32("123456789"), 0xcbf43926);
  EXPECT_EQ(fnv1a64(""), 0xcbf29ce484222325);
  EXPECT_EQ(fnv1a64("foobar"), 0x85944171f73967e8);
}

TEST(Hash, FnvTakesBytesAsUnsigned) { EXPECT_EQ(fnv1a64("\xff\xff\xff\xff"), 0x994f76653e2a3951); }

TEST(Hash, AChecksumGoesOnOverPiecesAlsoEmptyOnes) {
  EXPECT_EQ(crc32("6789", crc32(ByteView(), crc32("12345"))), crc32("123456789"));
}

}  // namespace
}  // namespace kelbrant
