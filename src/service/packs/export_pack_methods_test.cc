#include "exec/outcome.h"
#include "graph/builtins/names.h"
#include "pack/format/reader.h"
#include "pack/format/testing/packs.h"
#include "service/packs/pack_service.h"
#include "service/testing/test_node.h"

namespace kelbrant::service {
namespace {

using testing::IsEmpty;

class ExportPackTest : public testing::Test {
 protected:
  ExportPackTest() {
    constexpr std::string_view kFact =
        "CREATE (:Entity {uuid: '00000000-0000-4000-8000-000000000001', group_id: 'home', "
        "name: 'Ada', summary: $long})"
        "-[:RELATES_TO {uuid: '00000000-0000-4000-8000-000000000003', group_id: 'home', "
        "fact: 'Ada knows Bob.'}]->"
        "(:Entity {uuid: '00000000-0000-4000-8000-000000000002', group_id: 'home', name: 'Bob'})";
    must(node.engine().execute(kFact, {{"long", storage::Value(incompressible())}}));
  }

  static std::string incompressible() {
    Random random(7);
    std::string text;
    while (text.size() < 200'000) text += static_cast<char>('!' + random.below(90));
    return text;
  }

  static pb::ExportPackRequest request() {
    return {
        .operation_id = "op",
        .source_group_id = "home",
        .content_categories = {pb::PackContentCategory::kFactEdge},
        .manifest_metadata = pb::PackManifestCore{
            .title = "T", .semantic_version = "1.0.0", .spdx_license = "MIT", .created_at_us = 1}};
  }

  struct Received {
    Bytes file;
    std::vector<pb::PackChunk> chunks;  // without their bytes
    std::string error;
  };
  Received run(const pb::ExportPackRequest& request,
               const Caller& caller = Caller::reader("home")) const {
    wire::CallOptions options;
    if (!caller.header.first.empty()) options.metadata.push_back(caller.header);
    auto stream = node.channel().read(pb::PackService::kExportPack, request, options);
    Received received;
    while (true) {
      auto chunk = stream.next();
      received.error = error_text(chunk);
      if (!chunk || !*chunk) return received;
      received.file += std::exchange((*chunk)->bytes, {});
      received.chunks.push_back(std::move(**chunk));
    }
  }

  bool staging_is_empty() const {
    const auto names = FileSystem::real().list(staging->dir());
    return !names || names->empty();
  }

  TempDir dir;
  const std::shared_ptr<const pack::StagingStore> staging =
      std::make_shared<const pack::StagingStore>(dir / "packs");
  TestNode node{dir.path(), {.packs = std::make_shared<const PackService>(staging)}};
};

TEST_F(ExportPackTest, GivesTheSameFileFromAnyOffset) {
  const Received whole = run(request());
  EXPECT_EQ(whole.error, kNoError);
  const pack::BytesFile file(whole.file);
  const pack::CanonicalPack pack = must(pack::read_canonical_pack(file, {}));
  EXPECT_EQ(pack.records().size(), 3);
  for (size_t i = 0; i < whole.chunks.size(); ++i) {
    EXPECT_EQ(whole.chunks[i], (pb::PackChunk{.offset = i * 65'536,
                                              .eof = i + 1 == whole.chunks.size(),
                                              .operation_id = "op"}));
  }

  pb::ExportPackRequest rest = request();
  rest.pack_cid = pack.semantic_cid().to_bytes();
  rest.offset = 70'000;
  EXPECT_EQ(run(rest).file, whole.file.substr(70'000));
  rest.offset = whole.file.size();
  const Received end = run(rest);
  EXPECT_THAT(end.file, IsEmpty());
  ASSERT_EQ(end.chunks.size(), 1);
  EXPECT_TRUE(end.chunks[0].eof);
  ++rest.offset;
  EXPECT_EQ(run(rest).error, "INVALID_ARGUMENT: offset is beyond the generated artifact");

  must(node.engine().execute("MATCH (n {name: 'Bob'}) SET n.age = 7"));
  EXPECT_EQ(run(rest).error, "FAILED_PRECONDITION: generated semantic CID does not match pack_cid");
  EXPECT_TRUE(staging_is_empty());
}

TEST_F(ExportPackTest, RefusesWhatItMayNotGive) {
  const auto refusal = [&](auto change, const Caller& caller = Caller::reader("home")) {
    pb::ExportPackRequest changed = request();
    change(changed);
    return run(changed, caller).error;
  };
  const auto as_it_is = [](pb::ExportPackRequest&) {};
  EXPECT_EQ(refusal(as_it_is, {}), "PERMISSION_DENIED: ExportPack requires a visibility filter");
  EXPECT_EQ(refusal(as_it_is, Caller::reader("work")),
            "PERMISSION_DENIED: requested source group is outside the caller visibility");
  EXPECT_EQ(refusal([](auto& request) { request.operation_id = std::string(257, 'x'); }),
            "INVALID_ARGUMENT: operation_id exceeds 256 bytes");
  EXPECT_EQ(refusal([](auto& request) { request.offset = 1; }),
            "INVALID_ARGUMENT: offset resume requires a valid expected pack_cid");
  EXPECT_EQ(refusal([](auto& request) { request.source_group_id = " "; }),
            "INVALID_ARGUMENT: source_group_id is required for a V1 single-workspace export");
  EXPECT_EQ(refusal([](auto& request) { request.manifest_metadata.reset(); }),
            "INVALID_ARGUMENT: manifest_metadata is required");
  EXPECT_EQ(refusal([](auto& request) { request.manifest_metadata->created_at_us = -1; }),
            "INVALID_ARGUMENT: manifest_metadata.created_at_us must be non-negative");
  EXPECT_EQ(refusal([](auto& request) {
              request.manifest_metadata->spdx_license = "None";
            }).substr(0, 39),
            "INVALID_ARGUMENT: canonical pack export");
  const auto stamp = [](auto& request) { request.manifest_metadata->created_at_us = 0; };
  EXPECT_EQ(refusal(stamp),
            "INVALID_ARGUMENT: manifest_metadata.created_at_us is required unless "
            "allow_non_reproducible_time is true");
  EXPECT_EQ(refusal([&](auto& request) {
              stamp(request);
              request.allow_non_reproducible_time = true;
            }),
            kNoError);
  EXPECT_TRUE(staging_is_empty());
}

// A record may cite no more than 16 sources, or nobody would install the pack.
TEST_F(ExportPackTest, GivesOnlyWhatCanBeInstalled) {
  const Bytes tag = storage::AclTag::group_for("home").to_bytes();
  const auto title = pb::PValue::string_value("Minutes");
  pb::EffectsBatch batch{.shard_id = node.engine().shard()};
  const auto put = [&](uint64_t number, uint16_t label) {
    batch.effects.push_back(pb::Effect::put_node({.uuid = pack::id_of(number),
                                                  .labels = {label},
                                                  .name = "n",
                                                  .group_id = "home",
                                                  .acl_tag = tag,
                                                  .attributes = {{"citation.title", title}}}));
  };
  put(1, graph::labels::kEntity);
  pb::EdgeRecord fact{.edge_uuid = pack::id_of(2),
                      .etype = graph::etypes::kRelatesTo,
                      .src = pack::id_of(1),
                      .dst = pack::id_of(1),
                      .group_id = "home",
                      .acl_tag = tag};
  for (uint64_t number = 100; number < 120; ++number) {
    put(number, graph::labels::kEpisodic);
    fact.episodes.push_back(pack::id_of(number));
  }
  batch.effects.push_back(pb::Effect::put_edge(std::move(fact)));
  must(node.engine().commit(exec::CommitMode::kBackground, batch));

  const Received received = run(request());
  ASSERT_EQ(received.error, kNoError);
  pack::StagingSink sink = must(staging->receive({.recipient_group = "home"}));
  must(sink.write(received.file));
  const auto pack =
      must(pack::verify_staged(std::move(sink).finish(), false, {.allow_unsigned = true}, 0));
  EXPECT_EQ(pack.citations.size(), 16);

  // An installed record also says which pack it comes from.
  constexpr std::string_view kLarge = "MATCH (n {name: 'Bob'}) SET n.summary = $text";
  must(
      node.engine().execute(kLarge, {{"text", storage::Value(std::string((1 << 20) - 200, 'x'))}}));
  EXPECT_THAT(run(request()).error,
              testing::AllOf(testing::StartsWith("RESOURCE_EXHAUSTED: no node would install this "
                                                 "pack: record_bytes exceeds"),
                             testing::EndsWith("record 00000000-0000-4000-8000-000000000002")));
}

TEST_F(ExportPackTest, LeavesNothingBehindForCallersWhoGo) {
  {
    auto stream = node.channel().read(pb::PackService::kExportPack, request(),
                                      {.metadata = {Caller::reader("home").header}});
    EXPECT_TRUE(stream.next());
  }
  while (!staging_is_empty()) std::this_thread::sleep_for(std::chrono::milliseconds(1));
}

}  // namespace
}  // namespace kelbrant::service
