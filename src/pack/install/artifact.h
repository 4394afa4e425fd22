// The copy of a pack's file in the shard that holds the pack's records. From there any node can
// read it back, long after the staged file is gone (pack/installed/artifact_reader.h).

#pragma once

#include <cstdint>
#include <optional>
#include <stop_token>

#include "base/files/file.h"
#include "base/hash/blake3.h"
#include "cluster/coordinator.h"
#include "exec/engine.h"
#include "graph/error.h"
#include "pack/fault.h"
#include "pack/install/chunked_file.h"
#include "pack/install/record_stream.h"
#include "wire/pb/pack.h"

namespace kelbrant::pack {

// The hash of a whole file, which must have this length.
InstallResult<Blake3Digest> digest_artifact(const File& file, uint64_t length);

// The digest of the file in this scope. A scope never takes another file, so a pack that comes with
// other attestations than before cannot be installed over it.
InstallResult<std::optional<Bytes>> stored_artifact_digest(const exec::Engine& engine,
                                                           uint64_t scope);

// Writes the chunks that the shard lacks, and verifies that the stored file is the pack of the
// catalog's row. kDigestMismatch is final; after any other failure, or a stop, the install can be
// resumed.
InstallResult<> replicate_canonical_artifact(const cluster::Coordinator& coordinator,
                                             exec::Engine& engine, const pb::InstalledPack& pack,
                                             FileSystem& files,
                                             const PersistedStagedArtifact& artifact,
                                             const std::stop_token& stop = {});

// The stored file of a pack, with all its chunks checked. The store must outlive it.
kelbrant::Result<ChunkedFile> open_stored_artifact(const storage::Store& store, uint32_t shard,
                                                   const pb::InstalledPack& pack,
                                                   uint64_t max_bytes);

}  // namespace kelbrant::pack
