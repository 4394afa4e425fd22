#include "graph/apply/packs/artifact.h"

#include <algorithm>
#include <optional>

#include "base/hash/blake3.h"
#include "base/hash/cid.h"
#include "graph/apply/authorize.h"
#include "graph/apply/checks.h"
#include "storage/scan.h"
#include "wire/codec.h"

namespace kelbrant::graph {
namespace {

// Joins the chunks of a file in order and checks that they make up the whole file.
class Joined {
 public:
  Joined(ByteView expected_cid, uint64_t max_bytes) : cid_(expected_cid), max_bytes_(max_bytes) {}

  // Adds the next chunk, which has been validated by itself.
  Result<> add(const pb::PutPackArtifactChunk& chunk) {
    if (chunk.pack_cid != cid_) return fail(malformed("Pack artifact CID mismatch"));
    if (!first_) {
      if (chunk.total_bytes > max_bytes_) {
        return fail(resource_limit("Pack artifact bytes"));
      }
      first_ = chunk;
      first_->bytes.clear();
    } else if (!same_pack_artifact_identity(chunk, *first_)) {
      return fail(malformed("Pack artifact metadata mismatch"));
    }
    size_ += chunk.bytes.size();
    if (size_ > std::min(max_bytes_, kMaxPackArtifactBytes)) {
      return fail(resource_limit("Pack artifact bytes"));
    }
    hash_.update(chunk.bytes);
    ++count_;
    return {};
  }

  uint32_t next_ordinal() const { return count_; }

  Result<> finish() const {
    if (!first_) return fail(malformed("Pack artifact is missing"));
    if (count_ != first_->total_chunks || size_ != first_->total_bytes) {
      return fail(malformed("Pack artifact is incomplete"));
    }
    if (as_view(hash_.finalize()) != first_->artifact_digest) {
      return fail(malformed("Pack artifact digest mismatch"));
    }
    return {};
  }

 private:
  const ByteView cid_;
  const uint64_t max_bytes_;
  std::optional<pb::PutPackArtifactChunk> first_;  // without its bytes
  uint32_t count_ = 0;
  uint64_t size_ = 0;
  Blake3 hash_;
};

}  // namespace

Result<> put_pack_artifact_chunk(ApplyContext& ctx, const pb::PutPackArtifactChunk& chunk) {
  TRY(authorize(ctx, {AclTag::Kind::kPackScope, chunk.pack_scope_id}));
  rivize::ColumnFamily& packs = ctx.store[Cf::kPackIndex];
  const Key key = keys::pack_artifact_chunk_key(ctx.shard, chunk.pack_scope_id, chunk.ordinal);
  const Bytes encoded = wire::encode(chunk);
  if (const auto stored = TRY(ctx.txn.find(packs, key))) {
    return require(*stored == encoded, "Pack artifact chunk conflicts with committed bytes");
  }
  return ctx.txn.put(packs, key, encoded);
}

Result<> validate_pack_artifact_chunk_shape(const pb::PutPackArtifactChunk& chunk) {
  const uint64_t size = chunk.bytes.size();
  const uint64_t total = chunk.total_bytes;
  TRY(require(chunk.pack_scope_id != 0, "Pack artifact requires an exact nonzero scope"));
  if (const auto cid = Cid::from_bytes(chunk.pack_cid); !cid) {
    return fail(invalid_batch(cid.error() == CidError::kNotCanonical
                                  ? "Pack artifact CID bytes are not canonical"
                                  : "Pack artifact contains invalid CID bytes"));
  }
  TRY(require(chunk.total_chunks >= 1 && chunk.total_chunks <= kMaxPackArtifactChunks,
              "Pack artifact chunk count exceeds limit"));
  TRY(require(chunk.ordinal < chunk.total_chunks, "Pack artifact ordinal exceeds chunk count"));
  TRY(require(size >= 1 && size <= kMaxPackArtifactChunkBytes,
              "Pack artifact chunk size exceeds limit"));
  TRY(require(total >= size && total >= chunk.total_chunks &&
                  total <= chunk.total_chunks * kMaxPackArtifactChunkBytes,
              "Pack artifact total size is inconsistent"));
  TRY(require(chunk.artifact_digest.size() == sizeof(Blake3Digest) &&
                  chunk.chunk_digest.size() == sizeof(Blake3Digest),
              "Pack artifact digest must be 32 bytes"));
  TRY(require(as_view(blake3(chunk.bytes)) == chunk.chunk_digest,
              "Pack artifact chunk digest mismatch"));
  return require(
      chunk.total_chunks > 1 || (total == size && chunk.artifact_digest == chunk.chunk_digest),
      "single-chunk Pack artifact metadata mismatch");
}

Result<> validate_stored_pack_artifact_chunk(const pb::PutPackArtifactChunk& chunk,
                                             uint32_t ordinal) {
  if (chunk.ordinal != ordinal || !validate_pack_artifact_chunk_shape(chunk)) {
    return fail(malformed("stored Pack artifact chunk"));
  }
  return {};
}

bool same_pack_artifact_identity(const pb::PutPackArtifactChunk& a,
                                 const pb::PutPackArtifactChunk& b) {
  return a.pack_scope_id == b.pack_scope_id && a.pack_cid == b.pack_cid &&
         a.total_chunks == b.total_chunks && a.total_bytes == b.total_bytes &&
         a.artifact_digest == b.artifact_digest;
}

Result<> copy_pack_artifact(const Store& store, uint32_t shard, uint64_t scope,
                            ByteView expected_cid, uint64_t max_bytes,
                            FunctionRef<IoResult<>(ByteView bytes)> write) {
  rivize::Txn txn = store.begin();
  Joined joined(expected_cid, max_bytes);
  TRY(storage::scan_prefix(txn, store[Cf::kPackIndex], keys::pack_artifact_prefix(shard, scope),
                           [&](ByteView key, ByteView value) -> Result<> {
                             const auto place = keys::parse_pack_artifact_chunk_key(key);
                             if (!place) return fail(malformed("Pack artifact chunk key"));
                             if (place->ordinal != joined.next_ordinal()) {
                               return fail(malformed("Pack artifact chunks are not consecutive"));
                             }
                             const auto chunk = TRY(wire::decode<pb::PutPackArtifactChunk>(value));
                             TRY(validate_stored_pack_artifact_chunk(chunk, place->ordinal));
                             TRY(joined.add(chunk));
                             if (const IoResult<> written = write(chunk.bytes); !written) {
                               return fail(rivize::Error(rivize::Error::Kind::kUnknown,
                                                         written.error().message()));
                             }
                             return {};
                           }));
  return joined.finish();
}

}  // namespace kelbrant::graph
