#include "raft/error.h"

#include "base/testing/test.h"

namespace kelbrant::raft {
namespace {

TEST(Error, SaysWhetherAProposalMayBeDone) {
  using Above = kelbrant::Error;
  using Kind = Error::Kind;
  const struct {
    Kind kind;
    Above::Code code;
    bool may_be_done;
  } cases[] = {
      {Kind::kNotLeader, Above::kNotLeader, false},
      {Kind::kSteppedDown, Above::kNotLeader, true},
      {Kind::kGroupNotHosted, Above::kNotLeader, false},
      {Kind::kRejected, Above::kRejected, false},
      {Kind::kStopped, Above::kUnavailable, true},
  };
  for (const auto& [kind, code, may_be_done] : cases) {
    const Above error = Error(kind);
    EXPECT_EQ(error.code(), code) << error.message();
    EXPECT_EQ(error.may_be_done(), may_be_done) << error.message();
  }
}

}  // namespace
}  // namespace kelbrant::raft
