#include "pack/install/testing/test_pack.h"
#include "service/packs/pack_service.h"
#include "service/testing/test_node.h"

namespace kelbrant::service {
namespace {

using Pieces = std::vector<pb::PackChunk>;

constexpr std::string_view kMalformed = "INVALID_ARGUMENT: malformed Radizezur";

PackServiceConfig taking_unsigned_packs() {
  PackServiceConfig config;
  config.trust.default_policy->allow_unsigned = true;
  return config;
}

class PackUploadTest : public testing::Test {
 protected:
  static pb::PackChunk header(pb::PackStreamHeader header) {
    header.operation_id = "op";
    return {.header = std::move(header)};
  }
  static pb::PackChunk inspect(uint64_t max_bytes = 0) {
    return header(
        pb::PackStreamHeader::inspect({.max_bytes = max_bytes, .recipient_group_id = "home"}));
  }
  static pb::PackChunk install() {
    return header(pb::PackStreamHeader::install({.recipient_group_id = "home"}));
  }
  static pb::PackChunk piece(uint64_t offset, Bytes bytes, bool eof = false) {
    return {.offset = offset, .bytes = std::move(bytes), .eof = eof, .operation_id = "op"};
  }

  template <typename Reply>
  wire::CallResult<Reply> upload(
      wire::Method<pb::PackChunk, Reply, wire::Streaming::kClient> method, const Pieces& pieces,
      const Caller& caller = Caller::reader("home")) const {
    wire::CallOptions options;
    if (!caller.header.first.empty()) options.metadata.push_back(caller.header);
    auto call = node_.channel().write(method, options);
    for (const pb::PackChunk& piece : pieces) call.send(piece);
    return call.finish();
  }

  size_t staged_files() const {
    const auto names = FileSystem::real().list(dir_ / "packs");
    return names ? names->size() : 0;
  }

  const TempDir dir_;
  const std::shared_ptr<const PackService> service_ = std::make_shared<const PackService>(
      std::make_shared<const pack::StagingStore>(dir_ / "packs"), nullptr, taking_unsigned_packs());
  const TestNode node_{dir_ / "node", {.packs = service_}};
  const pack::TestPack pack_;
};

TEST_F(PackUploadTest, SaysWhatItThinksOfAFileAndKeepsNothing) {
  const Bytes& file = pack_.file;
  const pb::PackInspection found =
      must(upload(pb::PackService::kInspectPack,
                  {inspect(), piece(0, file.substr(0, 100)), piece(100, file.substr(100), true)}));
  EXPECT_EQ(found.pack_cid, pack_.row.pack_cid);
  EXPECT_EQ(found.total_bytes, file.size());
  EXPECT_EQ(found.verification, pb::PackVerificationStatus::kUnverified);
  EXPECT_EQ(error_text(upload(pb::PackService::kInstallPack, {install(), piece(0, file, true)})),
            "FAILED_PRECONDITION: pack is not ready");
  EXPECT_EQ(staged_files(), 0);
}

TEST_F(PackUploadTest, TakesOneFileInOrder) {
  pb::PackChunk late_header = piece(1, "b", true);
  late_header.header = inspect().header;
  pb::PackChunk of_another = piece(0, "a", true);
  of_another.operation_id = "";
  pb::PackChunk with_bytes = inspect();
  with_bytes.bytes = "a";
  pb::PackChunk unnamed = inspect();
  unnamed.header->operation_id = "";
  Bytes damaged = pack_.file;
  damaged[damaged.size() / 2] ^= 1;
  const Pieces cases[] = {
      {},
      {piece(0, "a", true)},
      {install(), piece(0, "a", true)},
      {with_bytes},
      {unnamed, piece(0, "a", true)},
      {inspect()},
      {inspect(), piece(0, "a")},
      {inspect(), piece(0, "a"), piece(2, "b", true)},
      {inspect(), piece(0, "a"), piece(1, "", true)},
      {inspect(), piece(0, "a", true), piece(1, "b", true)},
      {inspect(), piece(0, "a"), late_header},
      {inspect(), of_another},
      {inspect(), piece(0, Bytes(65'537, 'a'), true)},
  };
  for (size_t i = 0; i < std::size(cases); ++i) {
    EXPECT_EQ(error_text(upload(pb::PackService::kInspectPack, cases[i])), kMalformed) << i;
  }
  EXPECT_NE(error_text(upload(pb::PackService::kInspectPack, {inspect(), piece(0, damaged, true)})),
            kNoError);

  const auto too_long = upload(
      pb::PackService::kInspectPack,
      {inspect(100), piece(0, Bytes(60, 'a')), piece(60, Bytes(40, 'a')), piece(100, "a", true)});
  ASSERT_FALSE(too_long);
  EXPECT_EQ(too_long.error().code, wire::StatusCode::kResourceExhausted);
  EXPECT_EQ(must(wire::decode<pb::PackErrorDetail>(too_long.error().details)),
            (pb::PackErrorDetail{
                .code = pb::PackErrorCode::kLimitExceeded, .observed = 101, .limit = 100}));
  EXPECT_EQ(staged_files(), 0);
}

TEST_F(PackUploadTest, IsForCallersWithARightToTheGroup) {
  const Pieces whole = {inspect(), piece(0, pack_.file, true)};
  for (const Caller& caller : {Caller(), Caller::reader("work")}) {
    EXPECT_EQ(error_text(upload(pb::PackService::kInspectPack, whole, caller)),
              "PERMISSION_DENIED: recipient pack policy is unavailable");
  }
}

TEST_F(PackUploadTest, LeavesNothingOfACallThatIsCancelled) {
  {
    auto call = node_.channel().write(pb::PackService::kInspectPack,
                                      {.metadata = {Caller::reader("home").header}});
    call.send(inspect());
    call.send(piece(0, "a"));
    ASSERT_TRUE(eventually([&] { return staged_files() == 1; }));
  }
  EXPECT_TRUE(eventually([&] { return staged_files() == 0; }));
}

}  // namespace
}  // namespace kelbrant::service
