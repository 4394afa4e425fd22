#include "authz/visibility.h"

#include "authz/encoding/content_id.h"
#include "base/testing/test.h"

namespace kelbrant::authz {
namespace {

using storage::AclTag;
using testing::ElementsAre;
using testing::IsEmpty;
using Kind = AclTag::Kind;

TEST(Visibility, TagsComeByKind) {
  const VisibilityFilter filter{.groups = {1, 2}, .contents = {3}, .pack_scopes = {4}};
  EXPECT_THAT(*filter.read_scope().listed_tags(),
              ElementsAre(AclTag{Kind::kGroup, 1}, AclTag{Kind::kGroup, 2},
                          AclTag{Kind::kContent, 3}, AclTag{Kind::kPackScope, 4}));
  EXPECT_EQ(filter.read_scope_without_packs().listed_tags()->size(), 3);
}

TEST(Visibility, ARightToWriteIsNoneToRead) {
  const AclTag group = AclTag::group_for("g1");
  const VisibilityFilter reader = visibility_from_invocation(group, false);
  EXPECT_THAT(*reader.read_scope().listed_tags(), ElementsAre(group));
  const VisibilityFilter writer = visibility_from_invocation(group, true);
  EXPECT_THAT(*writer.read_scope().listed_tags(), IsEmpty());
  EXPECT_THAT(*writer.write_scope().listed_tags(), ElementsAre(group));
  for (const VisibilityFilter& filter : {reader, writer}) {
    EXPECT_TRUE(filter.covers_group("g1"));
    EXPECT_FALSE(filter.covers_group("g2"));
    EXPECT_FALSE(filter.covers_group(""));
  }

  const AclTag content{Kind::kContent, 7};
  EXPECT_THAT(*visibility_from_invocation(content, true).read_scope().listed_tags(),
              ElementsAre(content));
  EXPECT_THAT(*visibility_from_invocation({}, false).read_scope().listed_tags(), IsEmpty());
}

// Only a proof of possession gives access to a document's turns. A right over a group whose number
// is the hash of the document's name must not.
TEST(Visibility, NoRightOverAGroupCoversADocument) {
  const std::string document = "did:kelbrant:content:7";
  for (const bool is_write : {false, true}) {
    VisibilityFilter filter = visibility_from_invocation(AclTag::group_for(document), is_write);
    EXPECT_FALSE(filter.covers_group(document));
    filter.group_name = document;
    EXPECT_FALSE(filter.covers_group(document));
  }
}

TEST(Visibility, ADocumentsNumberIsTheBeginningOfItsContentId) {
  EXPECT_EQ(content_acl_id(hex_bytes("0000000000000102") + Bytes(24, 'x')), 258);
}

}  // namespace
}  // namespace kelbrant::authz
