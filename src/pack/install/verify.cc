#include "pack/install/verify.h"

#include <algorithm>
#include <optional>
#include <utility>
#include <variant>

#include "authz/proofs/publication.h"
#include "graph/names.h"
#include "graph/records.h"
#include "pack/format/reader.h"
#include "pack/format/stream_checks.h"
#include "storage/ids.h"
#include "wire/codec.h"

namespace kelbrant::pack {
namespace {

using Code = PackFault::Code;
using Status = pb::PackVerificationStatus;
using Ids = std::vector<storage::Uuid16>;

constexpr uint64_t kMaxSummaryBytes = 16 << 10;
// The whole row goes through the log of the meta group after every page.
constexpr uint64_t kMaxRowBytes = 64 << 10;
constexpr uint64_t kMaxBatchLevel = 96;

// Every item's id has 16 bytes, or the reader would have refused it.
storage::Uuid16 id_from(ByteView id) { return storage::Uuid16::load(id.data()); }

Checked<> add_in_order(Ids& ids, ByteView id) {
  const storage::Uuid16 next = id_from(id);
  if (!ids.empty() && next <= ids.back()) return refuse(Code::kNonCanonical);
  ids.push_back(next);
  return {};
}

Checked<> add_reference(Ids& ids, ByteView id) {
  if (id.size() != storage::Uuid16::kSize) return refuse(Code::kMalformed);
  ids.push_back(id_from(id));
  return {};
}

// Both are sorted.
Checked<> require_all(const Ids& named, const Ids& existing) {
  auto at = existing.begin();
  for (const storage::Uuid16& id : named) {
    at = std::lower_bound(at, existing.end(), id);
    if (at == existing.end() || *at != id) {
      return refuse(PackFault(Code::kDanglingReference).with_local_id(id.view()));
    }
  }
  return {};
}

// The items of a pack, as they come by. Ids ascend in the file, so lists of them are sorted.
class Content {
 public:
  explicit Content(const pb::PackManifest& manifest)
      : records_to_come_(manifest.core->record_count), state_(validate_stream_manifest(manifest)) {}

  // Keeps the first failure for `finish`, because faults of the file itself take precedence.
  void add(const DecodedFrame& frame) {
    for (const PackItem& item : frame.items) {
      if (!state_) return;
      state_ = add(item);
    }
  }

  NameSet take_names() { return std::move(names_); }

  // Checks all references, and returns the citations that records name.
  Checked<CitationIndex> finish() {
    TRY(std::move(state_));
    std::ranges::sort(endpoints_);
    sort_cited();
    std::ranges::sort(cited_by_evidence_);
    TRY(require_all(endpoints_, nodes_));
    TRY(require_all(cited_, citations_));
    TRY(require_all(cited_by_evidence_, citations_));
    // Each record is stored with a copy of its summaries.
    uint64_t bytes = 0;
    std::erase_if(summaries_, [&](const pb::PackCitationSummary& summary) {
      const size_t count = std::ranges::equal_range(cited_, id_from(summary.local_id)).size();
      bytes += count * wire::encoded_size(summary);
      return count == 0;
    });
    if (bytes > kMaxCitedBytes) return refuse({"cited_bytes", bytes, kMaxCitedBytes});
    return CitationIndex(std::move(summaries_));
  }

 private:
  Checked<> add(const PackItem& item) {
    switch (item.kind()) {
      case ItemKind::kNode:
      case ItemKind::kEdge:
        return add(TRY(validate_stream_record(item)));
      case ItemKind::kCitation:
        return add(TRY(validate_stream_citation(item)));
      case ItemKind::kEvidence: {
        const pb::PackEvidence evidence = TRY(validate_stream_evidence(item));
        TRY(add_in_order(evidence_, evidence.local_id));
        return add_reference(cited_by_evidence_, evidence.citation_local_id);
      }
    }
    return refuse(Code::kMalformed);
  }

  Checked<> add(const LogicalRecord& record) {
    --records_to_come_;
    if (const auto* edge = std::get_if<pb::PackEdge>(&record)) {
      TRY(add_in_order(records_, edge->local_id));
      TRY(add_reference(endpoints_, edge->source_local_id));
      TRY(add_reference(endpoints_, edge->target_local_id));
      TRY(add_name(names_.etypes, edge->edge_type));
      return add_citations(edge->citation_ids);
    }
    const auto& node = std::get<pb::PackNode>(record);
    TRY(add_in_order(records_, node.local_id));
    nodes_.push_back(records_.back());
    for (const std::string& label : node.labels) TRY(add_name(names_.labels, label));
    return add_citations(node.citation_ids);
  }

  // No shard has room for more.
  Checked<> add_name(NameSet::Names& names, const std::string& name) {
    if (!names.insert(name).second) return {};
    room_of_names_ += graph::room_of(name);
    if (room_of_names_ <= graph::kMaxCallerId) return {};
    return refuse({"names", room_of_names_, graph::kMaxCallerId});
  }

  Checked<> add_citations(const std::vector<Bytes>& ids) {
    if (ids.size() > kMaxCitationsOfRecord) {
      return refuse({"citations_of_record", ids.size(), kMaxCitationsOfRecord});
    }
    for (const Bytes& id : ids) TRY(add_reference(cited_, id));
    return {};
  }

  Checked<> add(pb::PackCitation citation) {
    TRY(add_in_order(citations_, citation.local_id));
    pb::PackCitationSummary summary{.local_id = std::move(citation.local_id),
                                    .source_url = std::move(citation.source_url),
                                    .title = std::move(citation.title),
                                    .locator = std::move(citation.locator)};
    const uint64_t size = wire::encoded_size(summary);
    if (size > kMaxSummaryBytes) {
      return refuse(PackFault("citation_summary_bytes", size, kMaxSummaryBytes)
                        .with_local_id(summary.local_id));
    }
    // If the records came first, as in our own packs, drop citations that none of them names.
    if (records_to_come_ == 0) {
      if (!are_cited_sorted_) sort_cited();
      if (!std::ranges::binary_search(cited_, citations_.back())) return {};
    }
    kept_bytes_ += size;
    if (kept_bytes_ > kMaxCitedBytes) {
      return refuse({"cited_bytes", kept_bytes_, kMaxCitedBytes});
    }
    summaries_.push_back(std::move(summary));
    return {};
  }

  void sort_cited() {
    std::ranges::sort(cited_);
    are_cited_sorted_ = true;
  }

  uint64_t records_to_come_;
  Checked<> state_;

  Ids records_, nodes_, citations_, evidence_;
  // The ids that items refer to, with repetitions.
  Ids endpoints_, cited_, cited_by_evidence_;
  bool are_cited_sorted_ = false;

  std::vector<pb::PackCitationSummary> summaries_;
  uint64_t kept_bytes_ = 0;

  NameSet names_;
  uint64_t room_of_names_ = 0;
};

// Checks the signatures, which follow the content in the file, against the CID and the digest of
// the manifest. The reader verifies those at the file's end.
class Attestations {
 public:
  Attestations(const PackReader& reader, const PackTrustPolicy& policy, uint64_t now_s)
      : binding_{.pack_cid = reader.semantic_cid().to_bytes(),
                 .semantic_version = reader.manifest().core->semantic_version,
                 .created_at_us = reader.manifest().core->created_at_us},
        declared_authors_(reader.manifest().core->author_dids),
        policy_(policy),
        now_s_(now_s) {
    std::ranges::copy(reader.manifest().manifest_digest, binding_.manifest_digest.begin());
  }

  void add(const pb::PackAttestation& attestation) {
    if (state_) state_ = check(attestation);
  }

  Checked<Status> judge(bool require_attestation) {
    TRY(std::move(state_));
    if (authors_.empty()) {
      if (require_attestation || !policy_.allow_unsigned) return refuse(Code::kAttestationMissing);
      return Status::kUnverified;
    }
    if (!has_expired_) return Status::kVerified;
    if (!policy_.allow_expired) return refuse(Code::kAttestationExpired);
    return Status::kAttestationExpired;
  }

  const std::set<std::string>& authors() const { return authors_; }

 private:
  Checked<> check(const pb::PackAttestation& attestation) {
    const auto claims =
        authz::verify_publication_attestation(attestation.envelope, binding_, now_s_);
    if (!claims || claims->issuer != attestation.author_did ||
        !std::ranges::binary_search(declared_authors_, claims->issuer)) {
      return refuse(Code::kAttestationInvalid);
    }
    if (!policy_.allowed_authors.empty() && !policy_.allowed_authors.contains(claims->issuer)) {
      return refuse(Code::kAuthorDisallowed);
    }
    authors_.insert(claims->issuer);
    has_expired_ |= claims->expired;
    return {};
  }

  authz::PublicationBinding binding_;
  const std::vector<std::string> declared_authors_;  // sorted, or the manifest is refused
  const PackTrustPolicy& policy_;
  const uint64_t now_s_;

  Checked<> state_;
  std::set<std::string> authors_;
  bool has_expired_ = false;
};

Checked<> check_size(const pb::Effect& record) {
  const pb::NodeRecord* node = record.op.put_node();
  const uint64_t size =
      node ? wire::encoded_size(*node) : wire::encoded_size(*record.op.put_edge());
  if (size > graph::kMaxRecordSize) return refuse({"record_bytes", size, graph::kMaxRecordSize});
  // A pack can nest deeper than a batch decodes.
  const uint64_t level = wire::check(record).deepest_level + 1;
  if (level > kMaxBatchLevel) return refuse({"record_level", level, kMaxBatchLevel});
  return {};
}

// Whether each record can be stored, and committed in a batch.
Checked<> validate_materialized_content(const File& file, const PackLimits& limits,
                                        ByteView pack_cid, const CitationIndex& citations) {
  // With the largest ids: no real ones take more bytes.
  const storage::SchemaRegistry no_names;
  const Materializer materializer(pack_cid, ~uint64_t{0}, citations, no_names);
  PackReader reader = TRY(PackReader::open(file, limits));
  while (const auto frame = TRY(reader.next_frame())) {
    for (const PackItem& item : frame->items) {
      if (item.kind() != ItemKind::kNode && item.kind() != ItemKind::kEdge) continue;
      const pb::Effect record = TRY(materializer.materialize(item.decode_record()));
      if (auto fits = check_size(record); !fits) {
        return refuse(std::move(fits).error().with_local_id(item.local_id()));
      }
    }
  }
  TRY(std::move(reader).finish());
  return {};
}

}  // namespace

Checked<> check_row(const pb::InstalledPack& row) {
  const uint64_t size = wire::encoded_size(row);
  if (size > kMaxRowBytes) return refuse({"description_bytes", size, kMaxRowBytes});
  return {};
}

// --- Verification ---

pb::PackInspection VerifiedStagedPack::inspection() const {
  return {.manifest = manifest,
          .pack_cid = pack_cid,
          .total_bytes = total_bytes,
          .verification = verification};
}

pb::InstalledPack VerifiedStagedPack::row() const {
  const pb::PackManifestCore& core = *manifest.core;
  return {.pack_cid = pack_cid,
          .title = core.title,
          .semantic_version = core.semantic_version,
          .author_dids = attested_authors.empty() ? core.author_dids : attested_authors,
          .verification = verification,
          .spdx_license = core.spdx_license,
          .record_count = core.record_count,
          .evidence_count = core.evidence_count,
          .uncompressed_bytes = core.total_uncompressed_bytes,
          .manifest_digest = manifest.manifest_digest,
          .created_at_us = core.created_at_us};
}

// Reads the file twice, because records are checked with the citations that they name, which come
// later in the file. Faults take precedence in this order: those of the file, of its CID, of its
// signatures and of its content.
Checked<VerifiedStagedPack> verify_staged(const StagedArtifact& artifact, bool require_attestation,
                                          const PackTrustPolicy& policy, uint64_t now_s) {
  const Transfer& transfer = artifact.transfer;
  PackReader reader = TRY(PackReader::open(artifact.file.file(), transfer.limits));
  Content content(reader.manifest());
  Attestations attestations(reader, policy, now_s);
  while (const auto frame = TRY(reader.next_frame())) {
    if (frame->attestation) attestations.add(*frame->attestation);
    content.add(*frame);
  }
  VerifiedArtifact whole = TRY(std::move(reader).finish());
  VerifiedStagedPack pack{.manifest = std::move(whole.manifest),
                          .pack_cid = whole.semantic_cid.to_bytes(),
                          .recipient_group = transfer.recipient_group,
                          .total_bytes = artifact.length};
  if (!transfer.expected_cid.empty() && transfer.expected_cid != pack.pack_cid) {
    return refuse(Code::kCidMismatch);
  }
  pack.verification = TRY(attestations.judge(require_attestation));
  const auto& signers = attestations.authors();
  pack.attested_authors.assign(signers.begin(), signers.end());
  pack.citations = TRY(content.finish());
  pack.names = content.take_names();
  TRY(validate_materialized_content(artifact.file.file(), transfer.limits, pack.pack_cid,
                                    pack.citations));
  return pack;
}

Checked<> check_installable(const StagedArtifact& artifact) {
  const VerifiedStagedPack pack = TRY(verify_staged(artifact, false, {.allow_unsigned = true}, 0));
  return check_row(pack.row());
}

Checked<VerifiedStagedPack> verify_persisted_for_resume(FileSystem& files,
                                                        const PersistedStagedArtifact& artifact,
                                                        const pb::InstalledPack& row) {
  const auto file = files.open(artifact.path, OpenMode::kRead);
  if (!file) return refuse(Code::kInstallIncomplete);
  std::optional<Content> content;
  const auto read = [&]() -> Result<VerifiedArtifact> {
    PackReader reader = TRY(PackReader::open(**file, artifact.limits));
    content.emplace(reader.manifest());
    while (const auto frame = TRY(reader.next_frame())) content->add(*frame);
    return std::move(reader).finish();
  };
  auto whole = read();
  if (!whole) {
    return refuse(whole.error().kind() == PackError::kIo ? Code::kInstallIncomplete
                                                         : Code::kDigestMismatch);
  }
  if (whole->semantic_cid.to_bytes() != row.pack_cid ||
      whole->manifest.manifest_digest != row.manifest_digest) {
    return refuse(Code::kDigestMismatch);
  }
  VerifiedStagedPack pack{.manifest = std::move(whole->manifest),
                          .pack_cid = row.pack_cid,
                          .recipient_group = artifact.recipient_group,
                          .total_bytes = artifact.length,
                          .verification = row.verification};
  pack.citations = TRY(content->finish());
  pack.names = content->take_names();
  TRY(validate_materialized_content(**file, artifact.limits, pack.pack_cid, pack.citations));
  return pack;
}

}  // namespace kelbrant::pack
