#include "pack/install/verify.h"

#include <algorithm>

#include "base/testing/fault_file_system.h"
#include "base/testing/test.h"
#include "pack/format/testing/packs.h"
#include "pack/install/testing/attest.h"

namespace kelbrant::pack {
namespace {

using Code = PackFault::Code;
using testing::AnyOf;

constexpr uint64_t kNow = 1'750'000'000;
constexpr uint8_t kAda = 1, kBob = 2, kCleo = 3;

// A node that others can refer to.
pb::PackNode node(uint64_t id) { return {.local_id = id_of(id), .labels = {"Person"}}; }

pb::PackCitation citation(uint64_t id) {
  return {.local_id = id_of(id),
          .source_url = "https://example.org",
          .title = "T",
          .source_digest = Bytes(32, 'd'),
          .spdx_license = "MIT"};
}

pb::PackValue nested(int lists) {
  pb::PackValue value = pb::PackValue::int_value(1);
  for (; lists > 0; --lists) value = pb::PackValue::list_value({.items = {std::move(value)}});
  return value;
}

class VerifyTest : public testing::Test {
 protected:
  // The file of a pack by Ada and Cleo, signed by `signers`.
  static Bytes file_of(const Sample& sample, std::span<const uint8_t> signers = {},
                       uint64_t expires_s = kNow) {
    pb::PackManifest manifest = plain_manifest();
    manifest.core->author_dids = authors();
    const CanonicalPack pack = must(sample.pack(std::move(manifest)));
    std::vector<pb::PackAttestation> attestations;
    for (const uint8_t signer : signers) {
      attestations.push_back(attest(pack, signer, expires_s));
      expires_s = kNow;
    }
    return must(write_to_bytes(pack, attestations));
  }

  static std::vector<std::string> authors() {
    std::vector dids = {authz::did_of(kAda).to_text(), authz::did_of(kCleo).to_text()};
    std::ranges::sort(dids);
    return dids;
  }

  Checked<VerifiedStagedPack> verify(ByteView file, const PackTrustPolicy& policy = {},
                                     bool require_attestation = false, Bytes expected_cid = {}) {
    StagingSink sink = must(staging_.receive({"home", std::move(expected_cid), {}}));
    must(sink.write(file));
    return verify_staged(std::move(sink).finish(), require_attestation, policy, kNow);
  }

  pb::PackErrorDetail refusal(const Sample& sample) {
    const auto verified = verify(file_of(sample), {.allow_unsigned = true});
    return verified ? pb::PackErrorDetail() : verified.error().detail();
  }

  FaultFileSystem disk_{test_seed()};
  const StagingStore staging_{"staging", disk_};
};

TEST_F(VerifyTest, SignaturesDecideByThePolicyOfTheGroup) {
  const Sample sample{.nodes = {node(1)}};
  const std::string ada = authz::did_of(kAda).to_text(), bob = authz::did_of(kBob).to_text();
  const Bytes without = file_of(sample), signed_by_ada = file_of(sample, {{kAda}}),
              expired = file_of(sample, {{kAda, kAda}}, kNow - 1);
  const auto outcome = [&](const Bytes& file, const PackTrustPolicy& policy = {},
                           bool require_attestation = false) {
    const auto verified = verify(file, policy, require_attestation);
    return verified ? wire::debug_text(verified->verification) : error_text(verified);
  };
  EXPECT_EQ(outcome(without), "publication attestation missing");
  EXPECT_EQ(outcome(without, {.allow_unsigned = true}), "Unverified");
  EXPECT_EQ(outcome(without, {.allow_unsigned = true}, true), "publication attestation missing");
  EXPECT_EQ(outcome(signed_by_ada, {}, true), "Verified");
  EXPECT_EQ(outcome(signed_by_ada, {.allowed_authors = {bob}}), "publication author disallowed");
  EXPECT_EQ(outcome(signed_by_ada, {.allowed_authors = {ada, bob}}), "Verified");
  // A valid signature does not make up for an expired one.
  EXPECT_EQ(outcome(expired), "publication attestation expired");
  EXPECT_EQ(outcome(expired, {.allow_expired = true}), "AttestationExpired");
  // Bob is no author of the pack, whoever may trust him.
  EXPECT_EQ(outcome(file_of(sample, {{kBob}}), {.allowed_authors = {bob}}),
            "publication attestation invalid");

  // Nobody passes for an author by being named.
  EXPECT_EQ(must(verify(file_of(sample, {{kAda, kAda}}))).row().author_dids, std::vector{ada});
  EXPECT_EQ(must(verify(file_of(sample, {{kCleo, kAda}}))).row().author_dids, authors());
  EXPECT_EQ(must(verify(without, {.allow_unsigned = true})).row().author_dids, authors());

  const VerifiedStagedPack pack = must(verify(signed_by_ada));
  EXPECT_OK(verify(signed_by_ada, {}, false, pack.pack_cid));
  Bytes other = pack.pack_cid;
  other.back() ^= 1;
  EXPECT_EQ(error_text(verify(without, {}, false, other)), "Radizezur CID mismatch");
  EXPECT_EQ(pack.inspection().total_bytes, signed_by_ada.size());
  EXPECT_EQ(must(disk_.list("staging")).size(), 0);
}

TEST_F(VerifyTest, RecordsMustFitTheShard) {
  const auto with = [](auto change) {
    Sample sample{.nodes = {node(1)}};
    change(sample.nodes[0], sample);
    return sample;
  };
  const auto property = [&](std::string key, pb::PackValue value) {
    return with([&](auto& node, auto&) { node.properties = {{std::move(key), std::move(value)}}; });
  };
  const pb::PackErrorDetail fine, malformed{.code = Code::kMalformed};
  const std::pair<Sample, pb::PackErrorDetail> cases[] = {
      {property("deep", nested(46)), fine},
      {property("deep", nested(47)),
       {.code = Code::kLimitExceeded, .local_ids = {id_of(1)}, .observed = 98, .limit = 96}},
      {property("raw", pb::PackValue::bytes_value("x")), {.code = Code::kUnsupportedVersion}},
      {property("radizezur.local_id", pb::PackValue::int_value(1)), malformed},
      {property("radizezur.citations", pb::PackValue::int_value(1)), fine},
      {with([](auto& node, auto& sample) {
         for (int i = 0; i < 17; ++i) {
           sample.citations.push_back(citation(100 + i));
           node.citation_ids.push_back(id_of(100 + i));
         }
       }),
       {.code = Code::kLimitExceeded, .observed = 17, .limit = 16}},
      {with([](auto&, auto& sample) {
         sample.citations = {citation(100)};
         sample.citations[0].title = std::string(16 << 10, 'x');
       }),
       {.code = Code::kLimitExceeded,
        .local_ids = {id_of(100)},
        .observed = 16'427,
        .limit = 16'384}},
  };
  for (const auto& [sample, detail] : cases) EXPECT_EQ(refusal(sample), detail);
  EXPECT_EQ(refusal(with([](auto& node, auto&) { node.summary = std::string(1 << 20, 'x'); })).code,
            Code::kLimitExceeded);
}

TEST_F(VerifyTest, TakesAllThatTheFormatAllowsAndNothingElseUnderItsName) {
  Random random(test_seed());
  for (int i = 0; i < 50; ++i) {
    Bytes file = file_of(Sample::random(random, 1 + random.below(30)));
    const auto sound = verify(file, {.allow_unsigned = true});
    // Some have more, or other values, than a shard can hold.
    if (!sound) {
      EXPECT_THAT(sound.error().code(), AnyOf(Code::kUnsupportedVersion, Code::kLimitExceeded));
    }
    file[random.below(file.size())] ^= 1 << random.below(8);
    const auto damaged = verify(file, {.allow_unsigned = true});
    // Only the compression can differ.
    if (damaged) {
      EXPECT_EQ(damaged->pack_cid, must(sound).pack_cid);
    }
  }
}

TEST_F(VerifyTest, KeepsOnlyTheCitationsThatRecordsName) {
  Sample sample{.nodes = {node(1)}, .citations = {citation(100), citation(101), citation(102)}};
  sample.nodes[0].citation_ids = {id_of(101)};
  sample.evidence = {{.local_id = id_of(200),
                      .citation_local_id = id_of(102),
                      .content = "text",
                      .digest = Bytes(as_view(blake3("text"))),
                      .media_type = "text/plain",
                      .spdx_license = "MIT"}};
  const VerifiedStagedPack pack = must(verify(file_of(sample), {.allow_unsigned = true}));
  EXPECT_EQ(pack.citations.size(), 1);
  EXPECT_NE(pack.citations.find(id_of(101)), nullptr);
}

// Each of these files is in order but for what its records say.
TEST_F(VerifyTest, WhatRecordsReferToMustBeThere) {
  const auto refusal_of = [&](std::initializer_list<pb::PackNode> nodes) {
    Bytes payload;
    for (const pb::PackNode& node : nodes) payload = wire::encode(node);
    const auto verified = verify(file_of_payload(payload, 1), {.allow_unsigned = true});
    return verified ? pb::PackErrorDetail() : verified.error().detail();
  };
  pb::PackNode citing = node(1);
  citing.citation_ids = {id_of(9)};
  EXPECT_EQ(refusal_of({node(1)}), pb::PackErrorDetail());
  EXPECT_EQ(refusal_of({citing}),
            (pb::PackErrorDetail{.code = Code::kDanglingReference, .local_ids = {id_of(9)}}));
}

}  // namespace
}  // namespace kelbrant::pack
