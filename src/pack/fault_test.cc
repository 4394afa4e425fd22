#include "pack/fault.h"

#include "base/testing/test.h"
#include "wire/codec.h"

namespace kelbrant::pack {
namespace {

using Code = PackFault::Code;
using enum PackError::Kind;

TEST(PackFault, AnswersWithItsNumbersAsDetails) {
  const wire::Status status = PackFault(Code::kLimitExceeded, 5, 4);
  EXPECT_EQ(status.message(), "RESOURCE_EXHAUSTED: pack resource limit exceeded");
  EXPECT_EQ(must(wire::decode<pb::PackErrorDetail>(status.details)),
            (pb::PackErrorDetail{.code = Code::kLimitExceeded, .observed = 5, .limit = 4}));
}

TEST(PackFault, FollowsFromWhatIsWrongWithTheFile) {
  const Bytes id(16, 'i');
  const std::pair<PackError, pb::PackErrorDetail> cases[] = {
      {PackError::of<kIo>("frame", "gone"), {.code = Code::kMalformed}},
      {PackError::of<kFooterCidMismatch>(), {.code = Code::kCidMismatch}},
      {PackError::of<kFooterDigestMismatch>(), {.code = Code::kDigestMismatch}},
      {PackError::of<kFooterCountMismatch>(), {.code = Code::kMalformed}},
      {PackError::ratio_exceeded(0, 5000, 10, 100),
       {.code = Code::kLimitExceeded, .observed = 5000, .limit = 100}},
      {PackError::limit_exceeded("records", 3, 2),
       {.code = Code::kLimitExceeded, .observed = 3, .limit = 2}},
      {PackError::dangling<kDanglingCitation>(id),
       {.code = Code::kDanglingReference, .local_ids = {id}}},
      {PackError::dangling<kDanglingCitation>("short"), {.code = Code::kDanglingReference}},
      {PackError::of<kForbiddenLabel>("Episodic"), {.code = Code::kScopeLeak}},
  };
  for (const auto& [error, detail] : cases) {
    EXPECT_EQ(PackFault(error).detail(), detail) << error.message();
  }
}

TEST(PackFault, NamesAtMostEightRecords) {
  PackFault fault(Code::kDanglingReference);
  for (char c = 'a'; c < 'k'; ++c) fault = std::move(fault).with_local_id(Bytes(16, c));
  ASSERT_EQ(fault.detail().local_ids.size(), 8);
  EXPECT_EQ(fault.detail().local_ids[7], Bytes(16, 'h'));
}

TEST(PackInstallError, ARefusalToServeReachesTheClientAsItIs) {
  const wire::Status elsewhere{wire::StatusCode::kUnavailable, "ask node 3", "where"};
  const PackInstallError error(elsewhere);
  EXPECT_EQ(error.code(), Code::kInstallIncomplete);
  EXPECT_EQ(wire::Status(error), elsewhere);
  EXPECT_EQ(wire::Status(PackInstallError(PackFault(Code::kLimitExceeded, 2, 1))),
            wire::Status(PackFault(Code::kLimitExceeded)));
  EXPECT_EQ(name_of(Code::kDigestMismatch), "DigestMismatch");
}

}  // namespace
}  // namespace kelbrant::pack
