#include "authz/encoding/content_id.h"

#include "base/testing/test.h"
#include "base/text/hex.h"

namespace kelbrant::authz {
namespace {

TEST(ContentId, FollowsFromTheCanonicalBytesAndTheClass) {
  const DerivedContent text = derive(MediaClass::kText, "a \t\r\nb\r\rc  \n\n \n");
  EXPECT_EQ(to_hex(text.content_id),
            "70893920fd06a66119bcb4074d5e17e7570bddb6552fc95a21729bcf09a56033");
  EXPECT_EQ(to_hex(as_view(text.k_doc)),
            "7fe61e2ba0a11f48e369aaf68be31173d9588b94d89baa3817b3cae4b458d281");
  EXPECT_EQ(derive(MediaClass::kText, text.canonical).content_id, text.content_id);
  std::set<Bytes> ids;
  for (const auto media_class :
       {MediaClass::kText, MediaClass::kJson, MediaClass::kMessage, MediaClass::kBinary}) {
    ids.insert(derive(media_class, "[1]").content_id);
  }
  EXPECT_EQ(ids.size(), 4u);
  EXPECT_EQ(content_acl_id(std::string("\0\0\0\0\0\0\1\2", 8) + Bytes(24, 'x')), 258u);
}

TEST(ContentId, TellsWhatCanBeGuessed) {
  const auto cycle = [](size_t size, int values) {
    Bytes bytes;
    for (size_t i = 0; i < size; ++i) bytes += static_cast<char>(i % values);
    return bytes;
  };
  EXPECT_EQ(classify(""), Entropy::kLow);
  EXPECT_EQ(classify(cycle(4095, 256)), Entropy::kLow);
  EXPECT_EQ(classify(cycle(4096, 256)), Entropy::kSufficient);
  EXPECT_EQ(classify(cycle(10'000, 2)), Entropy::kLow);
  EXPECT_EQ(classify(cycle(8000, 8)), Entropy::kSufficient);  // exactly 3 bits a byte
  EXPECT_EQ(classify(cycle(8001, 7)), Entropy::kLow);
}

}  // namespace
}  // namespace kelbrant::authz
