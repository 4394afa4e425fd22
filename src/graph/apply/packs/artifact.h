// The file that a pack was installed from, kept beside its records in chunks, so that any replica
// can give it back byte for byte. A chunk is written once and never changed.

#pragma once

#include <cstdint>

#include "base/bytes.h"
#include "base/function_ref.h"
#include "graph/apply/context.h"

namespace kelbrant::graph {

inline constexpr uint32_t kMaxPackArtifactChunks = 2048;
inline constexpr uint64_t kMaxPackArtifactChunkBytes = 256 << 10;
inline constexpr uint64_t kMaxPackArtifactBytes =
    kMaxPackArtifactChunks * kMaxPackArtifactChunkBytes;

// Storing the same chunk again does nothing; another one in its place makes the batch invalid.
Result<> put_pack_artifact_chunk(ApplyContext& ctx, const pb::PutPackArtifactChunk& chunk);

// Checks what one chunk shows by itself, its digest included. Failures are those of
// `invalid_batch`.
Result<> validate_pack_artifact_chunk_shape(const pb::PutPackArtifactChunk& chunk);

// The same for a stored chunk, found under this ordinal. Failures are those of `malformed`.
Result<> validate_stored_pack_artifact_chunk(const pb::PutPackArtifactChunk& chunk,
                                             uint32_t ordinal);

// Whether both are chunks of one file.
bool same_pack_artifact_identity(const pb::PutPackArtifactChunk& a,
                                 const pb::PutPackArtifactChunk& b);

// Passes the file to `write`, a chunk at a time, and checks that it is complete. After a failure,
// `write` may have got a part of it. An error of `write` is returned as one of the engine.
Result<> copy_pack_artifact(const Store& store, uint32_t shard, uint64_t scope,
                            ByteView expected_cid, uint64_t max_bytes,
                            FunctionRef<IoResult<>(ByteView bytes)> write);

}  // namespace kelbrant::graph
