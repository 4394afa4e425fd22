#include "pack/install/artifact.h"

#include <algorithm>
#include <memory>
#include <utility>

#include "graph/apply/packs/artifact.h"
#include "pack/format/identity.h"
#include "pack/install/content_shard.h"
#include "wire/codec.h"

namespace kelbrant::pack {
namespace {

using Code = pb::PackErrorCode;
using storage::Cf;
namespace keys = storage::keys;

constexpr uint64_t kChunk = graph::kMaxPackArtifactChunkBytes;

auto find_chunk(const storage::ShardView& at, uint64_t scope, uint32_t ordinal) {
  return at.find(Cf::kPackIndex, keys::pack_artifact_chunk_key(at.shard, scope, ordinal));
}

// Copies one file into its shard.
class Copy {
 public:
  Copy(const cluster::Coordinator& coordinator, exec::Engine& engine, const pb::InstalledPack& pack,
       uint64_t length, const Blake3Digest& digest)
      : coordinator_(coordinator), engine_(engine), pack_(pack) {
    chunk_.pack_scope_id = pack.pack_scope_id;
    chunk_.pack_cid = pack.pack_cid;
    chunk_.total_chunks = static_cast<uint32_t>((length + kChunk - 1) / kChunk);
    chunk_.total_bytes = length;
    chunk_.artifact_digest = as_view(digest);
  }

  InstallResult<> run(const File& file, const std::stop_token& stop) {
    for (uint64_t at = 0; at < chunk_.total_bytes; at += kChunk) {
      if (stop.stop_requested()) return fail(Code::kInstallIncomplete);
      chunk_.ordinal = static_cast<uint32_t>(at / kChunk);
      chunk_.bytes.resize(std::min(kChunk, chunk_.total_bytes - at));
      if (!file.read_exact_at(at, chunk_.bytes)) return fail(Code::kInstallIncomplete);
      chunk_.chunk_digest = as_view(blake3(chunk_.bytes));
      if (!TRY(is_stored())) TRY(commit());
    }
    return {};
  }

 private:
  InstallResult<bool> is_stored() const {
    rivize::Txn txn = engine_.store().begin();
    const auto stored = find_chunk(engine_.at(txn), pack_.pack_scope_id, chunk_.ordinal);
    if (!stored) return fail(Code::kInstallIncomplete);
    if (!*stored) return false;
    if (**stored != wire::encode(chunk_)) return fail(Code::kDigestMismatch);
    return true;
  }

  InstallResult<> commit() const {
    const Id16 request_id = artifact_request_id(pack_.pack_cid, chunk_.ordinal);
    const auto committed = engine_.commit(
        exec::CommitMode::kPackInstall, {.request_id = Bytes(as_view(request_id)),
                                         .created_at_us = pack_.installed_at_us,
                                         .effects = {pb::Effect::put_pack_artifact_chunk(chunk_)}});
    if (committed) return {};
    return fail(map_graph_proposal_error(coordinator_, engine_.shard(), committed.error()));
  }

  const cluster::Coordinator& coordinator_;
  exec::Engine& engine_;
  const pb::InstalledPack& pack_;
  pb::PutPackArtifactChunk chunk_;
};

// Verifies that the stored file is the pack of the catalog's row.
InstallResult<> check_stored_artifact(const exec::Engine& engine, const pb::InstalledPack& pack,
                                      const PackLimits& limits) {
  const auto file =
      open_stored_artifact(engine.store(), engine.shard(), pack, graph::kMaxPackArtifactBytes);
  if (!file) {
    // An I/O error may pass; corrupt data stays corrupt.
    return fail(file.error().is_of_node() ? Code::kInstallIncomplete : Code::kDigestMismatch);
  }
  auto reader = PackReader::open(*file, limits);
  while (reader) {
    const auto frame = reader->next_frame();
    if (!frame) return fail(unreadable(frame.error()));
    if (!*frame) break;
  }
  if (!reader) return fail(unreadable(reader.error()));
  const auto artifact = std::move(*reader).finish();
  if (!artifact) return fail(unreadable(artifact.error()));
  if (artifact->semantic_cid.to_bytes() != pack.pack_cid ||
      artifact->manifest.manifest_digest != pack.manifest_digest) {
    return fail(Code::kDigestMismatch);
  }
  return {};
}

}  // namespace

InstallResult<Blake3Digest> digest_artifact(const File& file, uint64_t length) {
  Blake3 hash;
  Bytes buffer(kChunk, '\0');
  uint64_t at = 0;
  while (true) {
    const auto size = file.read_at(at, buffer);
    if (!size) return fail(Code::kInstallIncomplete);
    if (*size == 0) break;
    at += *size;
    if (at > length) break;
    hash.update(ByteView(buffer).substr(0, *size));
  }
  if (at != length) return fail(Code::kDigestMismatch);
  return hash.finalize();
}

InstallResult<std::optional<Bytes>> stored_artifact_digest(const exec::Engine& engine,
                                                           uint64_t scope) {
  rivize::Txn txn = engine.store().begin();
  const auto row = find_chunk(engine.at(txn), scope, 0);
  if (!row) return fail(Code::kInstallIncomplete);
  if (!*row) return std::nullopt;
  auto chunk = wire::decode<pb::PutPackArtifactChunk>(**row);
  if (!chunk) return fail(Code::kDigestMismatch);
  return std::move(chunk->artifact_digest);
}

InstallResult<> replicate_canonical_artifact(const cluster::Coordinator& coordinator,
                                             exec::Engine& engine, const pb::InstalledPack& pack,
                                             FileSystem& files,
                                             const PersistedStagedArtifact& artifact,
                                             const std::stop_token& stop) {
  if (artifact.length == 0 || artifact.length > graph::kMaxPackArtifactBytes) {
    return fail(Code::kLimitExceeded);
  }
  const auto file = files.open(artifact.path, OpenMode::kRead);
  if (!file) return fail(Code::kInstallIncomplete);
  const Blake3Digest digest = TRY(digest_artifact(**file, artifact.length));
  TRY(Copy(coordinator, engine, pack, artifact.length, digest).run(**file, stop));
  return check_stored_artifact(engine, pack, artifact.limits);
}

kelbrant::Result<ChunkedFile> open_stored_artifact(const storage::Store& store, uint32_t shard,
                                                   const pb::InstalledPack& pack,
                                                   uint64_t max_bytes) {
  // Take the snapshot before the check, because a removal may follow it.
  rivize::Txn txn = store.begin();
  const uint64_t scope = pack.pack_scope_id;
  TRY(graph::copy_pack_artifact(store, shard, scope, pack.pack_cid, max_bytes,
                                [](ByteView) -> IoResult<> { return {}; }));
  return ChunkedFile([&store, shard, scope, txn = std::move(txn),
                      ordinal = uint32_t(0)] mutable -> IoResult<Bytes> {
    const auto row = find_chunk({txn, store, shard}, scope, ordinal++);
    if (!row) return fail(IoError::other(row.error().message()));
    if (!*row) return Bytes();
    auto chunk = wire::decode<pb::PutPackArtifactChunk>(**row);
    if (!chunk) return fail(IoError::other(chunk.error().message()));
    return std::move(chunk->bytes);
  });
}

}  // namespace kelbrant::pack
