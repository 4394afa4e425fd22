#include "pack/format/canonical_form.h"

#include <initializer_list>
#include <limits>
#include <memory>
#include <string>
#include <utility>

#include "base/hash/blake3.h"
#include "base/testing/test.h"
#include "pack/format/license.h"
#include "pack/format/reader.h"
#include "pack/format/stream_checks.h"
#include "pack/format/testing/packs.h"

namespace kelbrant::pack {
namespace {

std::string license(std::string_view expression) {
  const auto canonical = canonical_license(expression);
  return canonical ? *canonical : canonical.error().message();
}

TEST(License, IsAnExpressionOfTheStandard) {
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"MIT", "MIT"},
      {"mit or zlib", "MIT OR Zlib"},
      {"apache-2.0", "Apache-2.0"},
      {"GPL-2.0+", "GPL-2.0+"},
      {"(gpl-2.0-only with gcc-exception-2.0)  AND mit",
       "(GPL-2.0-only WITH GCC-exception-2.0)  AND MIT"},
      {"DocumentRef-a.b:LicenseRef-c-1 OR LicenseRef-d",
       "DocumentRef-a.b:LicenseRef-c-1 OR LicenseRef-d"},
      {"Apache 2.0", "Apache-2.0"},
      {"The Apache License, Version 2", "Apache-2.0"},
      {"MIT/Apache-2.0", "MIT OR Apache-2.0"},
      {"(MIT License or GPLv3) and LGPL v2.1+", "(MIT OR GPL-3.0-only) AND LGPL-2.1-or-later"},
      {"", "byte 0: no license"},
      {"BSD", "byte 0: unknown license"},
      {"/MIT", "byte 0: unexpected slash"},
      {"Proprietary", "byte 0: unknown license"},
      {"LicenseRef-", "byte 0: unknown license"},
      {"MIT Zlib", "byte 4: an operator is missing"},
      {"MIT (Zlib)", "byte 4: an operator is missing"},
      {"MIT OR", "byte 6: the expression ends too early"},
      {"MIT WITH Zlib", "byte 9: unknown exception"},
      {"(MIT) WITH GCC-exception-2.0", "byte 6: WITH must follow a license"},
      {"(MIT", "byte 4: a closing parenthesis is missing"},
      {"MIT)", "byte 3: unexpected closing parenthesis"},
      {"()", "byte 1: unexpected closing parenthesis"},
  };
  for (const auto& [given, expected] : cases) EXPECT_EQ(license(given), expected);
  EXPECT_EQ(license(std::string(1'000'000, '(')), "byte 1000000: the expression ends too early");
}

// "e" and an accent, which NFC writes as one character.
constexpr const char* kNotNfc = "e\u0301";

pb::PackNode node() { return {.local_id = id_of(1), .labels = {"Entity"}}; }
pb::PackEdge edge() {
  return {.local_id = id_of(2), .source_local_id = id_of(1), .target_local_id = id_of(1)};
}
pb::PackCitation citation() {
  return {.local_id = id_of(1), .source_digest = Bytes(32, 'd'), .spdx_license = "MIT"};
}
pb::PackEvidence evidence() {
  return {.local_id = id_of(1),
          .citation_local_id = id_of(1),
          .digest = Bytes(as_view(blake3(""))),
          .spdx_license = "MIT"};
}

pb::PackProperty property(pb::PackValue value) { return {"key", std::move(value)}; }

// "kept", "changed", or why it is refused, when the message is changed like this.
template <typename M>
struct Case {
  void (*change)(M&);
  std::string expected;
};

template <typename M>
void check(const M& sound, std::initializer_list<Case<M>> cases) {
  ASSERT_EQ(make_canonical(*std::make_unique<M>(sound)), false);
  for (const Case<M>& each : cases) {
    M message = sound;
    each.change(message);
    const auto changed = make_canonical(message);
    EXPECT_EQ(!changed ? changed.error().message() : *changed ? "changed" : "kept", each.expected);
    EXPECT_TRUE(!changed || make_canonical(message) == false) << each.expected;
  }
}

TEST(CanonicalForm, OfANode) {
  using pb::PackValue;
  check<pb::PackNode>(
      node(),
      {{[](auto& node) { node.local_id = "1"; },
        "record.local_id local ID must be exactly 16 bytes, got 1"},
       {[](auto& node) { node.name = kNotNfc; }, "node.name is not NFC-normalized"},
       {[](auto& node) { node.name = "\u00e9"; }, "kept"},
       {[](auto& node) { node.name = "\xff"; }, "node.name is not NFC-normalized"},
       {[](auto& node) { node.labels = {"B", "A"}; }, "changed"},
       {[](auto& node) { node.labels = {"A", "A"}; }, "node.labels contains a duplicate A"},
       {[](auto& node) { node.labels = {"Goal"}; },
        "label Goal is forbidden by the refined-v1 profile"},
       {[](auto& node) { node.labels = {"goal"}; }, "kept"},
       {[](auto& node) { node.citation_ids = {id_of(2), id_of(1)}; }, "changed"},
       {[](auto& node) { node.citation_ids = {id_of(2), id_of(2)}; },
        "node.citation_ids contains a duplicate 00000000000000000000000000000002"},
       {[](auto& node) { node.properties = {{"a", std::nullopt}}; }, "property a has no value"},
       {[](auto& node) { node.properties = {property({})}; }, "property value has no kind"},
       {[](auto& node) { node.properties = {property(PackValue::null_value(false))}; },
        "null property values must use true as the canonical marker"},
       {[](auto& node) { node.properties = {property(PackValue::float_value(-0.0))}; }, "changed"},
       {[](auto& node) {
          node.properties = {
              property(PackValue::float_value(std::numeric_limits<double>::infinity()))};
        },
        "floating property values must be finite"},
       {[](auto& node) {
          node.properties = {property(PackValue::list_value(
              {{PackValue::int_value(3), PackValue::int_value(1), PackValue::int_value(2)}}))};
        },
        "kept"},
       {[](auto& node) {
          node.properties = {property(PackValue::object_value(
              {{{"b", PackValue::int_value(1)}, {"a", PackValue::int_value(1)}}}))};
        },
        "changed"},
       {[](auto& node) {
          node.properties = {property(PackValue::int_value(1)), property(PackValue::int_value(2))};
        },
        "properties.key contains a duplicate key"}});
}

TEST(CanonicalForm, OfTheRest) {
  check<pb::PackEdge>(
      edge(), {{[](auto& edge) { edge.target_local_id.clear(); },
                "edge.target_local_id local ID must be exactly 16 bytes, got 0"},
               {[](auto& edge) { edge.fact = kNotNfc; }, "edge.fact is not NFC-normalized"}});
  const std::string wrong_lines =
      "manifest field citation.line_range is invalid: lines must be one-based, inclusive, and "
      "ordered";
  check<pb::PackCitation>(
      citation(),
      {{[](auto& citation) { citation.source_digest = "d"; },
        "digest field citation.source_digest must be exactly 32 bytes, got 1"},
       {[](auto& citation) { citation.start_line = citation.end_line = 3; }, "kept"},
       {[](auto& citation) { citation.end_line = 5; }, wrong_lines},
       {[](auto& citation) { citation.start_line = 5; }, wrong_lines},
       {[](auto& citation) { citation.start_line = 5, citation.end_line = 4; }, wrong_lines},
       {[](auto& citation) { citation.path = ""; },
        "manifest field citation.path is invalid: empty optional values are non-canonical"},
       {[](auto& citation) { citation.license_inherited = true; },
        "manifest field citation.spdx_license is invalid: inherited citations must not repeat a "
        "license"},
       {[](auto& citation) { citation.spdx_license = ""; },
        "invalid SPDX expression : citation.spdx_license: byte 0: no license"},
       {[](auto& citation) { citation.spdx_license = "mit"; }, "changed"}});
  check<pb::PackEvidence>(evidence(), {{[](auto& evidence) { evidence.content = "other"; },
                                        "evidence digest does not match its source bytes"}});
}

TEST(CanonicalForm, OfAManifest) {
  const auto version = [](std::string text) {
    pb::PackManifest manifest = plain_manifest();
    manifest.core->semantic_version = std::move(text);
    return make_canonical(manifest).has_value();
  };
  for (const char* const good : {"1.0.0-rc.1+build.05", "0.0.0", "1.2.3-0a.-", "1.0.0+a-b"}) {
    EXPECT_TRUE(version(good)) << good;
  }
  for (const char* const bad : {"", "1.0", "v1.0.0", "01.0.0", "1.0.0-", "1.0.0-01", "1.0.0+",
                                "1.0.0-a..b", " 1.0.0", "1.0.0.0", "1..0"}) {
    EXPECT_FALSE(version(bad)) << bad;
  }
  check<pb::PackManifest>(
      plain_manifest(),
      {{[](auto& manifest) { manifest.core.reset(); }, "the pack manifest has no core"},
       {[](auto& manifest) { manifest.core->format_major = 2; },
        "manifest field format_major is invalid: Radizezur V1 requires 1"},
       {[](auto& manifest) { manifest.core->content_policy_profile = "raw"; },
        "unsupported Radizezur V1 content policy profile raw"},
       {[](auto& manifest) { manifest.core->required_features = {"x"}; },
        "unsupported baseline Radizezur V1 feature x"},
       {[](auto& manifest) { manifest.core->tags = {"b", "a"}; }, "changed"},
       {[](auto& manifest) { manifest.core->tags = {"a", "a"}; },
        "manifest.tags contains a duplicate a"},
       {[](auto& manifest) { manifest.transport_hints = {kNotNfc}; },
        "manifest.transport_hints.update_descriptor_url is not NFC-normalized"}});
}

TEST(CanonicalForm, IsAskedOfEachItemOfAFile) {
  const auto read = [](const auto& message, pb::PackFrameKind kind) {
    const Bytes file = file_of_payload(wire::encode(message), 1, kind);
    const BytesFile bytes(file);
    PackReader reader = must(PackReader::open(bytes, {}));
    const DecodedFrame frame = *must(reader.next_frame());
    const bool streams = kind == pb::PackFrameKind::kRecords
                             ? validate_stream_record(frame.items[0]).has_value()
                             : validate_stream_citation(frame.items[0]).has_value();
    const bool loads = read_canonical_pack(bytes, {}).has_value();
    EXPECT_EQ(streams, loads);
    return loads;
  };
  const auto records = pb::PackFrameKind::kRecords, citations = pb::PackFrameKind::kCitations;
  pb::PackNode unsorted = node(), negative_zero = node(), decomposed = node();
  unsorted.labels = {"B", "A"};
  negative_zero.properties = {property(pb::PackValue::float_value(-0.0))};
  decomposed.summary = kNotNfc;
  pb::PackCitation lower_case = citation();
  lower_case.spdx_license = "mit";
  EXPECT_TRUE(read(node(), records));
  EXPECT_TRUE(read(citation(), citations));
  for (const auto& wrong : {unsorted, negative_zero, decomposed})
    EXPECT_FALSE(read(wrong, records));
  EXPECT_FALSE(read(lower_case, citations));
}

TEST(CanonicalForm, HasNoReferenceThatLeadsNowhere) {
  const Sample sample{
      .nodes = {node()}, .edges = {edge()}, .citations = {citation()}, .evidence = {evidence()}};
  ASSERT_OK(sample.pack());
  const std::string nowhere = "[0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, {}]";
  const auto error = [&](auto change) {
    Sample wrong = sample;
    change(wrong);
    return error_text(wrong.pack());
  };
  const std::string endpoint = "edge endpoint does not name a node in this pack: ";
  const std::string cited = "citation reference does not name a citation in this pack: ";
  EXPECT_EQ(error([](Sample& wrong) { wrong.edges[0].source_local_id = id_of(2); }),
            endpoint + fmt::format(fmt::runtime(nowhere), 2));  // an edge
  EXPECT_EQ(error([](Sample& wrong) { wrong.edges[0].target_local_id = id_of(9); }),
            endpoint + fmt::format(fmt::runtime(nowhere), 9));
  EXPECT_EQ(error([](Sample& wrong) { wrong.nodes[0].citation_ids = {id_of(9)}; }),
            cited + fmt::format(fmt::runtime(nowhere), 9));
  EXPECT_EQ(error([](Sample& wrong) { wrong.evidence[0].citation_local_id = id_of(9); }),
            cited + fmt::format(fmt::runtime(nowhere), 9));
  EXPECT_EQ(error([](Sample& wrong) { wrong.edges[0].local_id = id_of(1); }),
            "records.local_id contains a duplicate 00000000000000000000000000000001");
}

TEST(CanonicalForm, IsToldAtOnceForLongRunsOfMarks) {
  const std::pair<std::string, bool> cases[] = {
      {"\u0301\u0323", false},  // in the wrong order: sorting them would take minutes
      {"\u0301", true},
      {"\u0323\u0323", true},
      {"\u1100\u1161", false},  // one syllable in two parts
  };
  for (const auto& [marks, is_canonical] : cases) {
    pb::PackNode long_name = node();
    while (long_name.name.size() < 1 << 20) long_name.name += marks;
    EXPECT_EQ(make_canonical(long_name).has_value(), is_canonical) << marks;
  }
}

}  // namespace
}  // namespace kelbrant::pack
