// Fuzzes the readers of packs. Random files would fail at the first digest, so most inputs are only
// the parts of a pack, around which the fuzzer builds a file with correct digests.

#include <memory>
#include <string>
#include <string_view>

#include "authz/proofs/envelope.h"
#include "authz/proofs/publication.h"
#include "base/files/file.h"
#include "base/hash/blake3.h"
#include "base/text/hex.h"
#include "fuzzer.h"
#include "pack/format/canonical_form.h"
#include "pack/format/compression.h"
#include "pack/format/container.h"
#include "pack/format/diff/diff.h"
#include "pack/format/license.h"
#include "pack/format/manifest.h"
#include "pack/format/reader.h"
#include "pack/format/stream_checks.h"
#include "pack/format/testing/packs.h"
#include "pack/install/verify.h"
#include "wire/codec.h"

namespace kelbrant {
namespace {

using pack::CanonicalPack;
using pack::DecodedFrame;
using pack::PackItem;
using pack::PackLimits;
using pack::PackReader;

enum Input : char { kFile = 'f', kPayloads = 'p', kManifest = 'm', kLicense = 'l', kToken = 't' };

void append_frame(Bytes& file, const pb::PackFrameDescriptor& frame, ByteView payload) {
  static pack::FrameCompressor compressor(1, {.max_compression_ratio = 1'000'000});
  auto compressed = compressor.compress(frame.ordinal, payload);
  if (!compressed) return;
  pack::FrameHeader{.kind = static_cast<uint8_t>(frame.kind),
                    .ordinal = frame.ordinal,
                    .uncompressed_length = payload.size(),
                    .compressed_length = compressed->size(),
                    .digest = frame.digest}
      .encode(file);
  file += *compressed;
}

Bytes wrap(pb::PackManifest manifest, ByteView frames, uint32_t frame_count) {
  manifest.manifest_digest = as_view(pack::manifest_digest(manifest));
  const Bytes encoded = wire::encode(manifest);
  Bytes file;
  pack::FileHeader{.manifest_length = encoded.size(), .frame_count = frame_count}.encode(file);
  file += encoded;
  file += frames;
  pack::FileFooter{
      .manifest_digest = manifest.manifest_digest,
      .semantic_cid = manifest.core ? pack::semantic_cid(*manifest.core).to_bytes() : Bytes(36, 0),
      .content_frame_count =
          static_cast<uint32_t>(manifest.core ? manifest.core->frames.size() : 0)}
      .encode(file);
  return file;
}

// Each payload has five bytes before it: the frame's kind and its record kind in one, the number of
// items, and the payload's size.
Bytes file_of_payloads(ByteView parts) {
  pb::PackManifest manifest = pack::plain_manifest();
  pb::PackManifestCore& core = *manifest.core;
  Bytes frames;
  uint32_t count = 0;
  while (parts.size() >= 5) {
    const auto kinds = static_cast<uint8_t>(parts[0]);
    const uint16_t items = load_be<uint16_t>(&parts[1]);
    const ByteView payload = parts.substr(5, load_be<uint16_t>(&parts[3]));
    parts.remove_prefix(5 + payload.size());
    const pb::PackFrameDescriptor frame{
        .kind = static_cast<pb::PackFrameKind>(2 + kinds % 4),
        .record_kind = static_cast<pb::PackRecordKind>(kinds / 4 % 4),
        .ordinal = count++,
        .digest = Bytes(as_view(blake3(payload))),
        .uncompressed_bytes = payload.size(),
        .record_count = items};
    append_frame(frames, frame, payload);
    if (frame.kind == pb::PackFrameKind::kAttestations) continue;
    core.frames.push_back(frame);
    core.total_uncompressed_bytes += payload.size();
    if (frame.kind == pb::PackFrameKind::kRecords) core.record_count += items;
    if (frame.kind == pb::PackFrameKind::kCitations) core.citation_count += items;
    if (frame.kind == pb::PackFrameKind::kEvidence) core.evidence_count += items;
  }
  return wrap(std::move(manifest), frames, count);
}

Bytes payloads_of(const CanonicalPack& pack) {
  Bytes parts;
  const auto visited = pack.for_each_frame(
      [&](const auto& frame, std::span<const PackItem> items) -> pack::Result<> {
        parts += static_cast<char>(static_cast<int>(frame.kind) - 2 +
                                   4 * static_cast<int>(frame.record_kind));
        append_be(parts, static_cast<uint16_t>(items.size()));
        append_be(parts, static_cast<uint16_t>(frame.uncompressed_bytes));
        pack::append_payload(items, parts);
        return {};
      });
  INVARIANT(visited, "a canonical pack has its frames");
  return parts;
}

void check_pack(const CanonicalPack& pack) {
  const pack::PackDiffLimits ample{1000, 1000, 1000};
  const pb::PackDiff none = pack::diff(pack, pack, ample);
  const pb::PackDiff expected{.base_pack_cid = pack.semantic_cid().to_bytes(),
                              .target_pack_cid = pack.semantic_cid().to_bytes()};
  INVARIANT(none == expected, "a pack does not differ from itself");

  Random random(7);
  static const CanonicalPack other = *pack::Sample::random(random, 5).pack();
  for (const uint64_t bound : {0, 3, 40, 1000}) {
    const pack::PackDiffLimits limits{1000, bound, bound * 2};
    INVARIANT(pack::is_bounded(pack::diff(pack, other, limits), limits) &&
                  pack::is_bounded(pack::diff(other, pack, limits), limits),
              "texts of a diff are whole and bounded");
  }
}

template <typename M>
void check_canonical_form(const PackItem& item) {
  M message = item.decode<M>();
  const auto changed = pack::make_canonical(message);
  if (!changed) return;
  INVARIANT(*changed == (wire::encode(message) != item.bytes()), "a change is told");
  INVARIANT(!*pack::make_canonical(message), "the canonical form is final");
}

void check_item(const PackItem& item) {
  switch (item.kind()) {
    case pack::ItemKind::kNode:
      return check_canonical_form<pb::PackNode>(item);
    case pack::ItemKind::kEdge:
      return check_canonical_form<pb::PackEdge>(item);
    case pack::ItemKind::kCitation:
      return check_canonical_form<pb::PackCitation>(item);
    case pack::ItemKind::kEvidence:
      return check_canonical_form<pb::PackEvidence>(item);
  }
}

// Whether all items pass the streamed checks and the file is whole.
bool streams(const pack::BytesFile& file, const PackLimits& limits) {
  auto reader = PackReader::open(file, limits);
  if (!reader || !pack::validate_stream_manifest(reader->manifest())) return false;
  bool canonical = true;
  while (true) {
    auto frame = reader->next_frame();
    if (!frame) return false;
    if (!*frame) break;
    for (const PackItem& item : (*frame)->items) {
      check_item(item);
      switch (item.kind()) {
        case pack::ItemKind::kNode:
        case pack::ItemKind::kEdge:
          canonical &= pack::validate_stream_record(item).has_value();
          break;
        case pack::ItemKind::kCitation:
          canonical &= pack::validate_stream_citation(item).has_value();
          break;
        case pack::ItemKind::kEvidence:
          canonical &= pack::validate_stream_evidence(item).has_value();
          break;
      }
    }
  }
  return std::move(*reader).finish() && canonical;
}

// Checks the file like an upload. If it is accepted, each record must be a valid effect.
void judge_upload(ByteView bytes, const PackLimits& limits) {
  const pack::StagedArtifact upload{
      .transfer = {.limits = limits},
      .file = {FileSystem::real(), "", std::make_unique<pack::BytesFile>(bytes)},
      .length = bytes.size()};
  const auto verified = pack::verify_staged(upload, false, {.allow_unsigned = true}, 1000);
  if (!verified) return;
  const pack::BytesFile file(bytes);
  const auto pack = pack::read_canonical_pack(file, limits);
  INVARIANT(pack, "what is installed can be read back");
  const storage::SchemaRegistry names;  // no shard gets the records
  const pack::Materializer materializer(verified->pack_cid, 1, verified->citations, names);
  for (const PackItem& item : pack->records()) {
    const auto record = materializer.materialize(item.decode_record());
    INVARIANT(record, "a verified record can be installed");
    const auto effect = wire::decode<pb::Effect>(wire::encode(*record));
    INVARIANT(effect && *effect == *record, "and is read from a batch as it was");
  }
}

void read_file(ByteView bytes) {
  const PackLimits limits;
  judge_upload(bytes, limits);
  const pack::BytesFile file(bytes);
  const bool passed = streams(file, limits);
  const auto pack = pack::read_canonical_pack(file, limits);
  if (!pack) return;
  INVARIANT(passed, "what loads passes the streamed checks");
  check_pack(*pack);
  // A pack that was read can be written, unless a value is nested too deeply for other readers.
  const auto again = pack::write_to_bytes(*pack);
  if (!again) {
    INVARIANT(again.error().kind() == pack::PackError::kValueNestingTooDeep, "it can be written");
    return;
  }
  const auto reread = pack::read_canonical_pack(pack::BytesFile(*again), limits);
  INVARIANT(reread && pack::parts_of(*reread) == pack::parts_of(*pack), "and is the same again");
}

void read_license(std::string_view text) {
  const auto license = pack::canonical_license(text);
  if (!license) return;
  INVARIANT(pack::canonical_license(*license) == *license, "a corrected license needs no more");
}

const authz::PublicationBinding kBinding{.pack_cid = "pack", .semantic_version = "1.0.0"};

// Reads the input as a token; and if it is a map, also as the fields of a correctly signed one.
void read_token(ByteView bytes) {
  (void)authz::verify_publication_attestation(bytes, kBinding, 1000);
  const auto value = authz::Cbor::decode(bytes);
  const auto* const map = value ? value->get_if<authz::Cbor::Map>() : nullptr;
  if (!map) return;
  static const auto key = authz::Ed25519SigningKey::from_seed(std::array<uint8_t, 32>{});
  const std::string issuer = authz::KelbrantDid::of_key(key.public_key()).to_text();
  std::vector<authz::Cbor::Entry> fields;
  for (const auto& [name, field] : map->entries()) {
    if (name != "iss") fields.emplace_back(name, field == authz::Cbor("me") ? issuer : field);
  }
  fields.emplace_back("iss", issuer);
  const Bytes token =
      authz::Envelope::seal(key, "ucan/inv@1.0.0-rc.1", authz::Cbor::Map(std::move(fields)));
  const auto claims = authz::verify_publication_attestation(token, kBinding, 1000);
  INVARIANT(!claims || claims->issuer == issuer, "claims are the signer's");
}

}  // namespace

void run(char kind, ByteView input) {
  switch (kind) {
    case kFile:
      return read_file(input);
    case kPayloads:
      return read_file(file_of_payloads(input));
    case kManifest:
      if (auto manifest = wire::decode<pb::PackManifest>(input)) {
        read_file(wrap(std::move(*manifest), {}, 0));
      }
      return;
    case kLicense:
      return read_license(input);
    case kToken:
      return read_token(input);
  }
}

void write_seeds(FunctionRef<void(char kind, ByteView input)> write) {
  Random random(1);
  for (const size_t nodes : {0, 1, 1, 2, 3, 3, 5, 8}) {
    const CanonicalPack pack = *pack::Sample::random(random, nodes).pack();
    write(kFile, *pack::write_to_bytes(pack, std::vector<pb::PackAttestation>{{"did", "token"}}));
    write(kPayloads, payloads_of(pack));
    write(kManifest, wire::encode(pack.manifest()));
  }
  for (const char* const text :
       {"MIT", "mit or zlib", "(GPL-2.0+ WITH GCC-exception-2.0) AND DocumentRef-a:LicenseRef-b"}) {
    write(kLicense, text);
  }
  using authz::Cbor;
  write(kToken, Cbor(Cbor::Map({{"sub", "me"},
                                {"aud", "me"},
                                {"cmd", "/radizezur/publish"},
                                {"arg", authz::canonical_arguments(kBinding)},
                                {"prf", Cbor::List()},
                                {"exp", Cbor::Integer{1000}},
                                {"nonce", Cbor::ByteString{"n"}}}))
                    .encode());
}

}  // namespace kelbrant
