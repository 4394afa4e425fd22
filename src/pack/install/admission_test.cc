#include "pack/install/admission.h"

#include "base/testing/manual_clock.h"
#include "base/testing/test.h"

namespace kelbrant::pack {
namespace {

using std::chrono::seconds;
using Authors = std::vector<std::string>;

class AdmissionTest : public testing::Test {
 protected:
  auto admit(std::string_view group, const Authors& authors) {
    return admission_.try_acquire(group, authors);
  }

  ManualClock clock_;
  KeyedAdmission admission_{clock_};
};

TEST_F(AdmissionTest, TwoInstallsForTheSameAuthorOrRecipientRunAtOnce) {
  auto first = admit("", {"did:a", "did:b", "did:a"});
  const auto second = admit("did:b", {"did:a"});
  EXPECT_TRUE(first && second);
  EXPECT_FALSE(admit("", {"did:c", "did:a"}));
  // A group is no author, whatever its name. The refused one has left no trace.
  EXPECT_TRUE(admit("did:a", {"did:b", "did:c"}));

  first.reset();
  EXPECT_TRUE(admit("", {"did:a"}));
  for (int i = 0; i < 10; ++i) EXPECT_TRUE(admit("", {}));
}

TEST_F(AdmissionTest, NoMoreThanSixtyFourBeginWithinAMinute) {
  for (size_t i = 0; i < KeyedAdmission::kMaxInWindow; ++i) ASSERT_TRUE(admit("g", {}));
  clock_.advance(seconds(59));
  EXPECT_FALSE(admit("g", {}));
  EXPECT_TRUE(admit("other", {}));
  clock_.advance(seconds(1));
  EXPECT_TRUE(admit("g", {}));
}

TEST_F(AdmissionTest, StrangersCannotMakeItGrow) {
  Authors authors;
  for (size_t i = 0; i < KeyedAdmission::kMaxKeys; ++i) authors.push_back(std::to_string(i));
  ASSERT_TRUE(admit("", authors));
  EXPECT_FALSE(admit("", {"one more"}));
  EXPECT_TRUE(admit("", {"17"}));
  clock_.advance(seconds(60));
  EXPECT_TRUE(admit("", {"one more"}));
}

TEST(InstallLeases, OneInstallOfAPackAtATime) {
  InstallLeaseRegistry leases;
  auto lease = leases.acquire("cid");
  EXPECT_TRUE(lease);
  EXPECT_FALSE(leases.acquire("cid"));
  EXPECT_TRUE(leases.acquire("other"));
  lease.reset();
  EXPECT_TRUE(leases.acquire("cid"));
}

}  // namespace
}  // namespace kelbrant::pack
