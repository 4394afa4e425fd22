// ExportPack: a group's knowledge as a pack file. The file is made anew for each call, always with
// the same bytes, so a download that broke off goes on from where it was.

#include <algorithm>
#include <string>
#include <utility>

#include "base/hash/cid.h"
#include "base/text/text.h"
#include "base/threads/turns.h"
#include "cluster/coordinator.h"
#include "pack/export/logical_scope.h"
#include "pack/format/writer.h"
#include "pack/install/staging.h"
#include "pack/install/verify.h"
#include "service/group_call.h"
#include "service/packs/pack_service.h"
#include "storage/uuid.h"

namespace kelbrant::service {
namespace {

constexpr size_t kChunkSize = 64 << 10;

bool is_pack_cid(ByteView bytes) {
  const auto cid = Cid::from_bytes(bytes);
  return cid && cid->codec == Cid::Codec::kRaw && cid->hash == Cid::Hash::kBlake3;
}

// The error for a pack that no node would install. Its author may see all details.
edge::Status unfit(const pack::PackFault& fault) {
  std::string text = "no node would install this pack: " +
                     (fault.cause().empty() ? std::string(fault.message()) : fault.cause());
  if (!fault.detail().local_ids.empty()) {
    const auto id = storage::Uuid16::load(fault.detail().local_ids.front().data());
    text += ", record " + storage::uuid_text(id);
  }
  return {wire::Status(fault).code, std::move(text)};
}

class PackExporter {
 public:
  explicit PackExporter(const Collaborators& node)
      : service_(node.packs), coordinator_(node.coordinator) {}

  edge::Result<> export_pack(const edge::Call& call, pb::ExportPackRequest request,
                             const edge::Writer<pb::PackChunk>& chunks) const {
    const std::string operation = request.operation_id;
    const uint64_t offset = request.offset;
    TRY(check_caller(call, request));
    const pack::StagedArtifact artifact = TRY(make_file(call, std::move(request)));
    return send(artifact, offset, operation, chunks);
  }

 private:
  static edge::Result<> check_caller(const edge::Call& call, const pb::ExportPackRequest& request) {
    const auto* caller = call.attachment<authz::VisibilityFilter>();
    if (!caller) return fail(edge::permission_denied("ExportPack requires a visibility filter"));
    TRY(require(request.operation_id.size() <= kMaxOperationId, "operation_id exceeds 256 bytes"));
    TRY(require(request.offset == 0 || is_pack_cid(request.pack_cid),
                "offset resume requires a valid expected pack_cid"));
    const std::string& group = request.source_group_id;
    TRY(require(!trim_white_space(group).empty(),
                "source_group_id is required for a V1 single-workspace export"));
    if (!caller->covers_group(group)) {
      return fail(
          edge::permission_denied("requested source group is outside the caller visibility"));
    }
    // `write` lets nothing out but the pack of this CID.
    return require_pack_authority(call, request.pack_cid);
  }

  edge::Result<pack::StagedArtifact> make_file(const edge::Call& call,
                                               pb::ExportPackRequest request) const {
    pb::PackManifestCore manifest = TRY(read_manifest(request));
    const std::string group = request.source_group_id;
    const uint64_t offset = request.offset;
    const Bytes expected_cid = request.pack_cid;
    const auto selection = TRY(pack::PackSelection::from_request(std::move(request)));

    // Limits concurrent exports: until it is written, a pack takes as much memory as its records.
    // Only one of each group waits for the others.
    const Turns::Turn turn(groups_, group);
    TRY(check_waiting(call));
    const Slots::Slot slot = slots_.wait();
    TRY(check_waiting(call));
    pack::PackContent content = TRY(find_content(group, selection));
    TRY(check_waiting(call));

    pack::StagedArtifact artifact = TRY(write(group, std::move(manifest), std::move(content),
                                              expected_cid, selection.max_output_bytes));
    TRY(require(offset <= artifact.length, "offset is beyond the generated artifact"));
    TRY(check_waiting(call));
    if (const auto good = pack::check_installable(artifact); !good)
      return fail(unfit(good.error()));
    return artifact;
  }

  edge::Result<pack::PackContent> find_content(const std::string& group,
                                               const pack::PackSelection& selection) const {
    const auto engine = TRY(coordinator_->route(group, Access::kRead));
    rivize::Txn txn = TRY(begin_read(*engine));
    return TRY(pack::export_logical_scope(engine->at(txn), group, selection));
  }

  edge::Result<pb::PackManifestCore> read_manifest(pb::ExportPackRequest& request) const {
    TRY(require(request.manifest_metadata.has_value(), "manifest_metadata is required"));
    pb::PackManifestCore& manifest = *request.manifest_metadata;
    if (manifest.created_at_us == 0) {
      TRY(require(request.allow_non_reproducible_time,
                  "manifest_metadata.created_at_us is required unless "
                  "allow_non_reproducible_time is true"));
      manifest.created_at_us = service_->config().clock->now_us();
    }
    TRY(require(manifest.created_at_us >= 0,
                "manifest_metadata.created_at_us must be non-negative"));
    return std::move(manifest);
  }

  edge::Result<pack::StagedArtifact> write(const std::string& group, pb::PackManifestCore manifest,
                                           pack::PackContent content, ByteView expected_cid,
                                           uint64_t max_bytes) const {
    pack::PackLimits limits = service_->config().limits;
    limits.max_artifact_bytes = std::min(limits.max_artifact_bytes, max_bytes);
    const pack::CanonicalPack pack =
        TRY(pack::build_pack(std::move(manifest), std::move(content), limits));
    if (!expected_cid.empty() && pack.semantic_cid().to_bytes() != expected_cid) {
      return fail(edge::failed_precondition("generated semantic CID does not match pack_cid"));
    }
    const pack::StagingStore& staging = service_->staging();
    const uint64_t most = pack.core().total_uncompressed_bytes;
    TRY(staging.room().require(most));
    Holding space = staging.space_of(group);
    if (!space.take(most)) {
      return fail(edge::resource_exhausted("too many packs of this group are being sent"));
    }
    auto file = TRY(in_context("create export spool", staging.create_temporary()));
    const auto written = pack::PackWriter(staging.files(), limits).write_pack(file.path(), pack);
    if (!written) return fail(Error(written.error()).within("canonical pack export"));
    const uint64_t size = TRY(in_context("stat export spool", (*written)->size()));
    return pack::StagedArtifact{.file = std::move(file), .length = size, .space = std::move(space)};
  }

  static edge::Result<> send(const pack::StagedArtifact& artifact, uint64_t offset,
                             const std::string& operation,
                             const edge::Writer<pb::PackChunk>& chunks) {
    pb::PackChunk chunk{.offset = offset, .operation_id = operation};
    do {
      chunk.bytes.resize(std::min<uint64_t>(kChunkSize, artifact.length - chunk.offset));
      TRY(in_context("read export spool",
                     artifact.file.file().read_exact_at(chunk.offset, chunk.bytes)));
      chunk.eof = chunk.offset + chunk.bytes.size() == artifact.length;
      TRY(chunks.send(chunk));
      chunk.offset += chunk.bytes.size();
    } while (!chunk.eof);
    return {};
  }

  const std::shared_ptr<const PackService> service_;
  const std::shared_ptr<const Coordinator> coordinator_;
  mutable Turns groups_;
  mutable Slots slots_{2};
};

}  // namespace

void export_pack_methods(const Collaborators& node, edge::Routes& routes) {
  if (!node.packs) return;
  const auto exporter = std::make_shared<const PackExporter>(node);
  routes.add(pb::PackService::kExportPack,
             [exporter](edge::Call& call, pb::ExportPackRequest request,
                        const edge::Writer<pb::PackChunk>& chunks) {
               return exporter->export_pack(call, std::move(request), chunks);
             },
             // Only so many packs are sent at once, each from a file on the disk.
             {.queued_replies = 2, .may_pause = false});
}

}  // namespace kelbrant::service
