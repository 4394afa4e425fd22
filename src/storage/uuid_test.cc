#include "storage/uuid.h"

#include "base/testing/test.h"

namespace kelbrant::storage {
namespace {

TEST(UuidTest, ReadsEveryFormThatItsTextHas) {
  const Uuid16 uuid = *Uuid16::from_bytes(hex_bytes("0c186322 07e0 f417 d9af 59544929c959"));
  const std::string text = "0c186322-07e0-f417-d9af-59544929c959";
  EXPECT_EQ(uuid_text(uuid), text);
  for (const std::string& form : {text, "{" + text + "}", "urn:uuid:" + text,
                                  std::string("0C18632207E0F417D9AF59544929C959")}) {
    EXPECT_EQ(parse_uuid(form), uuid) << form;
  }
  for (const std::string& other :
       {std::string(), text.substr(1), text + "0", "{" + text, "urn:uuid:{" + text + "}",
        std::string("0c186322-07e0-f417-d9af-59544929c95g"),
        std::string("0c1863220-7e0-f417-d9af-59544929c959"),
        std::string("0c186322-07e0-f417-d9af--9544929c959")}) {
    EXPECT_EQ(parse_uuid(other), std::nullopt) << other;
  }
}

TEST(UuidTest, DrawsVersionFour) {
  const std::string text = uuid_text(random_uuid());
  EXPECT_EQ(text[14], '4');
  EXPECT_THAT(std::string("89ab"), testing::HasSubstr(text.substr(19, 1)));
  EXPECT_NE(text, uuid_text(random_uuid()));
}

}  // namespace
}  // namespace kelbrant::storage
