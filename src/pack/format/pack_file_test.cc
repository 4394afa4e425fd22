#include <algorithm>
#include <functional>
#include <set>
#include <string>

#include "base/testing/fault_file_system.h"
#include "base/testing/test.h"
#include "base/text/hex.h"
#include "pack/format/compression.h"
#include "pack/format/identity.h"
#include "pack/format/reader.h"
#include "pack/format/testing/packs.h"

namespace kelbrant::pack {
namespace {

Result<CanonicalPack> load(ByteView bytes, const PackLimits& limits = {}) {
  return read_canonical_pack(BytesFile(bytes), limits);
}

std::string hex(const Id16& id) { return to_hex(as_view(id)); }

pb::PackNode node(uint64_t number, std::string name = "Ada") {
  return {.local_id = id_of(number), .labels = {"Entity"}, .name = std::move(name)};
}

std::vector<pb::PackNode> nodes(size_t count) {
  std::vector<pb::PackNode> nodes;
  for (size_t i = 0; i < count; ++i) nodes.push_back(node(i));
  return nodes;
}

// A value inside so many lists.
pb::PackProperty nested(int lists) {
  pb::PackValue value = pb::PackValue::int_value(1);
  for (; lists > 0; --lists) {
    pb::PackValueList list;
    list.items.push_back(std::move(value));
    value = pb::PackValue::list_value(std::move(list));
  }
  return {"deep", std::move(value)};
}

TEST(PackFile, HasTheSameNameForever) {
  const CanonicalPack empty = must(Sample{}.pack());
  EXPECT_EQ(must(write_to_bytes(empty)).size(), 162);
  EXPECT_EQ(to_hex(empty.manifest().manifest_digest),
            "5d6c628fb8e85cb7e2125c544955e6ae097aff2465620443c240a01242501507");
  EXPECT_EQ(to_hex(empty.semantic_cid().to_bytes()),
            "01551e20dc13c2198f786d764340cb2c2ab12113e7616d1cad17c43a9fb2af30fe97aaba");

  const Sample sample{.nodes = {node(1)}};
  const char* const kName = "bafkr4ifxpvmjnvfy3wzrpjcifqlm3vddulrypgrtudrbblnbxhwxx45f4i";
  EXPECT_EQ(must(sample.pack()).semantic_cid().to_text(), kName);
  pb::PackManifest hinted = plain_manifest();
  hinted.transport_hints = pb::PackTransportHints{"https://example.org/ada"};
  const CanonicalPack pack = must(sample.pack(hinted));
  const std::vector<pb::PackAttestation> attestations = {{.author_did = "did:key:z"}};
  const Bytes file = must(write_to_bytes(pack, attestations, {}, 9));
  EXPECT_EQ(must(load(file)).semantic_cid().to_text(), kName);
}

TEST(PackFile, NamesWhatIsMadeFromItTheSameForever) {
  const Bytes cid = hex_bytes("01551e20") + Bytes(32, '\0');
  EXPECT_EQ(hex(installed_uuid(cid, Bytes(16, '\0'))), "23c9eb9fd0b9959872f06870a03b256a");
  EXPECT_EQ(hex(cleanup_request_id(cid)), "a4f5a1806accd30714c6bb4a3430a83c");
  EXPECT_EQ(hex(fork_operation_id("g1", cid, "op1")), "2ed2b2f701b449f3e484b150f87b8690");
  const std::set<std::string> others = {
      hex(install_request_id(cid, 1)), hex(artifact_request_id(cid, 1)),
      hex(forked_uuid("g1", cid, Bytes(16, '\0'))), hex(fork_request_id("g1", cid, "op1", 1)),
      hex(fork_request_id("g1", cid, "op1", 2))};
  EXPECT_EQ(others.size(), 5);
}

TEST(PackFile, HoldsUpTo1024ItemsInAFrame) {
  const Bytes file = must(write_to_bytes(must(Sample{.nodes = nodes(2500)}.pack())));
  const BytesFile bytes(file);
  PackReader reader = must(PackReader::open(bytes, {}));
  for (const size_t count : {1024, 1024, 452}) {
    const DecodedFrame frame = *must(reader.next_frame());
    EXPECT_EQ(frame.items.size(), count);
    EXPECT_TRUE(
        ByteView(frame.payload.data(), frame.payload.size()).ends_with(hex_bytes("f80701")));
  }
  EXPECT_EQ(must(reader.next_frame()), std::nullopt);
  EXPECT_OK(std::move(reader).finish());
}

TEST(PackFile, IsTheSameWhateverTheOrderOfItsItems) {
  Random random(test_seed());
  for (int round = 0; round < 30; ++round) {
    Sample sample = Sample::random(random, random.below(30));
    const CanonicalPack pack = must(sample.pack());
    const Bytes file = must(write_to_bytes(pack));
    std::ranges::reverse(sample.nodes);
    std::ranges::reverse(sample.edges);
    std::ranges::reverse(sample.citations);
    EXPECT_EQ(must(write_to_bytes(must(sample.pack()))), file);
    EXPECT_EQ(parts_of(must(load(file))), parts_of(pack));
  }
}

TEST(PackFile, HoldsContentThatCompressesTooWell) {
  Sample sample{.nodes = nodes(1024)};
  for (pb::PackNode& node : sample.nodes) node.summary = std::string(60'000, 's');
  const Bytes file = must(write_to_bytes(must(sample.pack())));
  EXPECT_EQ(must(load(file)).records().size(), 1024);
}

TEST(PackFile, IsWholeOrRefused) {
  Random random(1);
  const CanonicalPack pack = must(Sample::random(random, 2).pack());
  const std::vector<pb::PackAttestation> attestations = {{"did:key:z", "signed"}};
  const Bytes file = must(write_to_bytes(pack, attestations));

  // The parts in the order of the file. Frames repeat two of them.
  const std::vector<std::string> parts = {"header", "manifest", "frame_header",
                                          "compressed_payload", "footer"};
  size_t part = 0;
  for (size_t size = 0; size < file.size(); ++size) {
    const auto cut = load(file.substr(0, size));
    ASSERT_FALSE(cut);
    const std::string prefix = "truncated Radizezur structure while reading ";
    ASSERT_TRUE(cut.error().message().starts_with(prefix)) << cut.error().message();
    const size_t now =
        std::ranges::find(parts, cut.error().message().substr(prefix.size())) - parts.begin();
    ASSERT_TRUE(now == part || now == part + 1 || (part == 3 && now == 2)) << size;
    part = now;
  }
  EXPECT_EQ(part, 4);

  for (size_t at = 0; at < file.size(); ++at) {
    for (const int change : {0x01, 0x80, 0xff}) {
      Bytes changed = file;
      changed[at] ^= static_cast<char>(change);
      const auto loaded = load(changed);
      EXPECT_TRUE(!loaded || parts_of(*loaded) == parts_of(pack)) << at;
    }
  }
  EXPECT_EQ(error_text(load(file + '\0')), "artifact has bytes after its footer");
}

TEST(PackFile, HoldsOneZstdFrameForEachPayload) {
  const Bytes payload = wire::encode(node(1));
  FrameCompressor compressor(3, {});
  const Bytes compressed(must(compressor.compress(0, payload)));
  const Bytes skippable = hex_bytes("502a4d18 00000000");
  const auto kind = pb::PackFrameKind::kRecords;
  const std::pair<Bytes, std::string> cases[] = {
      {compressed, std::string(kNoError)},
      {compressed + compressed, "frame 0 contains bytes after its first independent zstd stream"},
      {compressed + skippable, "frame 0 contains bytes after its first independent zstd stream"},
      {skippable + compressed, "zstd failure in frame 0: Unknown frame descriptor"},
      {compressed.substr(0, compressed.size() - 1), "zstd failure in frame 0: incomplete frame"},
      {Bytes(must(compressor.compress(0, payload + "more"))),
       "decompressed_frame_bytes exceeds profile limit: observed 35, limit 31"},
      {Bytes(must(compressor.compress(0, payload.substr(1)))),
       "frame 0 metadata field observed_uncompressed_length disagrees with the manifest"},
  };
  for (const auto& [bytes, error] : cases) {
    EXPECT_EQ(error_text(load(file_of_payload(payload, 1, kind, bytes))), error);
  }
}

TEST(PackFile, HoldsMessagesInOneFormOnly) {
  const Bytes one = wire::encode(node(1)), two = wire::encode(node(2));
  const auto field = [](char tag, ByteView content) {
    return Bytes{tag, static_cast<char>(content.size())}.append(content);
  };
  const Bytes end = hex_bytes("f80701");
  const Bytes first = field('\x0a', field('\x0a', one)), second = field('\x0a', field('\x0a', two));
  const std::string not_canonical = "protobuf field record_batch is not in canonical wire form";
  const std::tuple<Bytes, int, std::string> cases[] = {
      {one + end, 1, "protobuf field node is not in canonical wire form"},
      {one + hex_bytes("3000"), 1, "protobuf field node is not in canonical wire form"},
      {one + hex_bytes("0b"), 1,
       "failed to decode canonical protobuf field protobuf: unsupported wire type"},
      {one + hex_bytes("00"), 1,
       "failed to decode canonical protobuf field protobuf: field number zero"},
      {one + hex_bytes("0aff"), 1,
       "failed to decode canonical protobuf field protobuf: truncated varint"},
      {one + hex_bytes("08ffffffffffffffffff02"), 1,
       "failed to decode canonical protobuf field protobuf: varint overflow"},
      {one + hex_bytes("1a7f41"), 1,
       "failed to decode canonical protobuf field protobuf: truncated length-delimited field"},
      {first + second + end, 2, std::string(kNoError)},
      {first + second + end, 3, "frame 0 declares 3 batched records but its envelope contains 2"},
      {first + second + end, 1, "protobuf field node is not in canonical wire form"},
      {first + second, 2, "frame 0 uses unsupported batch format 0"},
      {first + second + hex_bytes("f80702"), 2, "frame 0 uses unsupported batch format 2"},
      {first + end + second, 2, not_canonical},
      {first + second + hex_bytes("f8078100"), 2, not_canonical},
      {first + second + end + end, 2, not_canonical},
      {first + field('\x0a', field('\x0a', two) + field('\x12', "")) + end, 2, not_canonical},
      {first + field('\x0a', "") + end, 2, "record batch frame 0 entry 1 has no node or edge"},
  };
  for (const auto& [payload, count, error] : cases) {
    EXPECT_EQ(error_text(load(file_of_payload(payload, count))), error) << to_hex(payload);
  }
}

TEST(PackFile, KeepsEachLimit) {
  const std::string text(50, 't');
  const pb::PackCitation citation{
      .local_id = id_of(1), .source_digest = Bytes(32, 'd'), .license_inherited = true};
  const auto evidence = [](uint64_t id) {
    return pb::PackEvidence{.local_id = id_of(id),
                            .citation_local_id = id_of(1),
                            .content = "12345",
                            .digest = Bytes(as_view(blake3("12345"))),
                            .spdx_license = "MIT"};
  };
  const Sample sample{
      .nodes = {{.local_id = id_of(1),
                 .name = text,
                 .properties = {{"a", pb::PackValue::object_value(
                                          {{{"b", pb::PackValue::bool_value(true)}}})}},
                 .citation_ids = {id_of(1)}},
                {.local_id = id_of(3)}},
      .edges = {{.local_id = id_of(2), .source_local_id = id_of(1), .target_local_id = id_of(3)}},
      .citations = {citation},
      .evidence = {evidence(1), evidence(2)}};
  const CanonicalPack pack = must(sample.pack());
  const Bytes file = must(write_to_bytes(pack));
  const uint64_t manifest = wire::encode(pack.manifest()).size();

  const auto check = [&](auto PackLimits::* limit, uint64_t most, const std::string& error) {
    PackLimits limits;
    limits.*limit = most;
    EXPECT_OK(load(file, limits)) << error;
    EXPECT_EQ(must(write_to_bytes(pack, {}, limits)), file) << error;
    limits.*limit = most - 1;
    const std::string expected = fmt::format(fmt::runtime(error), most, most - 1);
    EXPECT_EQ(error_text(load(file, limits)), expected);
    EXPECT_EQ(error_text(write_to_bytes(pack, {}, limits)), expected);
  };
  const auto exceeds = [](std::string_view name) {
    return std::string(name) + " exceeds profile limit: observed {}, limit {}";
  };
  check(&PackLimits::max_records, 3, exceeds("records"));
  check(&PackLimits::max_citations, 1, exceeds("citations"));
  check(&PackLimits::max_evidence, 2, exceeds("evidence"));
  check(&PackLimits::max_evidence_bytes, 10, exceeds("evidence_bytes"));
  check(&PackLimits::max_evidence_item_bytes, 5, exceeds("evidence_item_bytes"));
  check(&PackLimits::max_text_bytes, text.size(), exceeds("text_bytes"));
  check(&PackLimits::max_references, 5, exceeds("references"));
  check(&PackLimits::max_properties, 2, exceeds("properties"));
  check(&PackLimits::max_value_depth, 2,
        "property value nesting exceeds the limit: observed {}, limit {}");
  const uint64_t total = manifest + pack.core().total_uncompressed_bytes;
  check(&PackLimits::max_uncompressed_bytes, total, exceeds("total_uncompressed_bytes"));
  check(&PackLimits::max_total_uncompressed_bytes, total, exceeds("total_uncompressed_bytes"));
  check(&PackLimits::max_artifact_bytes, file.size(), exceeds("artifact_bytes"));
  check(&PackLimits::max_frame_bytes, manifest, exceeds("manifest_length"));

  PackLimits few_frames{.max_frames = 3};
  EXPECT_OK(load(file, few_frames));
  few_frames.max_frames = 2;
  EXPECT_EQ(error_text(load(file, few_frames)),
            "frame_count exceeds profile limit: observed 3, limit 2");
  PackLimits low_ratio{.max_compression_ratio = 0};
  EXPECT_TRUE(error_text(load(file, low_ratio)).starts_with("frame 0 compression ratio exceeds"));

  const PackLimits loose{.max_records = 7, .max_frames = 1'000'000};
  EXPECT_EQ(loose.at_most_defaults().max_records, 7);
  EXPECT_EQ(loose.at_most_defaults().max_frames, PackLimits().max_frames);
}

TEST(PackFile, BoundsTheNestingOfValues) {
  const auto write = [](int lists) {
    Sample sample{.nodes = nodes(2)};
    sample.nodes[0].properties = {nested(lists)};
    return write_to_bytes(must(sample.pack()));
  };
  const auto read = [](int lists) {
    pb::PackNode deep = node(1);
    deep.properties = {nested(lists)};
    return load(file_of_payload(wire::encode(deep), 1));
  };
  EXPECT_OK(load(must(write(48))));
  EXPECT_EQ(error_text(write(49)),
            "property value nesting exceeds the limit: observed 102, limit 100");
  EXPECT_OK(read(49));
  EXPECT_THAT(error_text(read(50)),
              testing::StartsWith("failed to decode canonical protobuf field"));
  const std::string too_deep = "property value nesting exceeds the limit: observed 65, limit 64";
  EXPECT_EQ(error_text(read(64)), too_deep);
  EXPECT_EQ(error_text(write(64)), too_deep);
}

TEST(PackFile, RefusesWhatItsHeadersGetWrong) {
  Sample sample{.nodes = nodes(1)};
  const Bytes file = must(write_to_bytes(must(sample.pack())));
  const auto with = [&](size_t at, std::string_view digits) {
    Bytes changed = file;
    const Bytes bytes = hex_bytes(digits);
    changed.replace(at, bytes.size(), bytes);
    return error_text(load(changed));
  };
  EXPECT_EQ(with(0, "00"), "invalid Radizezur container magic");
  EXPECT_EQ(with(8, "0002"), "unsupported Radizezur container version 2.0");
  EXPECT_EQ(with(12, "000000ff"), "unsupported non-zero Radizezur V1 flags 0xff");
  EXPECT_EQ(with(24, "00000000"), "reader finish expected 1 frames but observed 0");
  const size_t frame = 28 + load_be<uint64_t>(&file[16]);
  EXPECT_EQ(with(frame, "07"), "frame 0 has an unsupported kind 7");
  EXPECT_EQ(with(frame, "05"),
            "invalid frame order: attestation appeared before all content frames");
  EXPECT_EQ(with(frame, "03"), "frame 0 metadata field kind disagrees with the manifest");
  EXPECT_EQ(with(frame + 8, "01"), "frame 1 metadata field ordinal disagrees with the manifest");
  EXPECT_EQ(with(frame + 25, "0000"), "frame 0 metadata field digest disagrees with the manifest");
  const size_t footer = file.size() - 72;
  EXPECT_EQ(with(footer, "0000"),
            "footer field manifest_digest does not repeat the validated container value");
  EXPECT_EQ(with(footer + 35, "00"),
            "footer field semantic_cid does not repeat the validated container value");
  EXPECT_EQ(with(footer + 71, "02"),
            "footer field content_frame_count does not repeat the validated container value");
}

TEST(PackFile, IsGoneWhenWritingFails) {
  FaultFileSystem disk(test_seed());
  const CanonicalPack pack = must(Sample{.nodes = nodes(10)}.pack());
  disk.fail_nth(4, ENOSPC);
  EXPECT_THAT(error_text(PackWriter(disk, {}).write_pack("/pack", pack)),
              testing::StartsWith("I/O failure while reading or writing frame_header: "));
  EXPECT_FALSE(disk.stat("/pack"));
  disk.stop_failing();
  const auto file = must(PackWriter(disk, {}).write_pack("/pack", pack));
  disk.fail_nth(2);
  EXPECT_THAT(error_text(read_canonical_pack(*file, {})),
              testing::StartsWith("I/O failure while reading or writing manifest: "));
}

TEST(PackFile, StaysSmallInMemoryWhateverItHolds) {
  // Each empty citation takes two bytes, and 384 when it is decoded.
  Bytes payload;
  for (int i = 0; i < 1'000'000; ++i) payload += hex_bytes("0a00");
  payload += hex_bytes("f80701");
  const Bytes file = file_of_payload(payload, 1'000'000, pb::PackFrameKind::kCitations);
  const BytesFile bytes(file);
  PackReader reader = must(PackReader::open(bytes, {}));
  EXPECT_EQ(must(reader.next_frame())->items.size(), 1'000'000);
  EXPECT_EQ(error_text(load(file)), "citation.local_id local ID must be exactly 16 bytes, got 0");
}

}  // namespace
}  // namespace kelbrant::pack
