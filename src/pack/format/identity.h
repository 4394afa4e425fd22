// Ids derived from a pack's content: its CID, and those of the records and batches that installs
// and forks write. They are deterministic, so repeating an install or a fork is idempotent.

#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string_view>

#include "base/bytes.h"
#include "base/hash/blake3.h"
#include "base/hash/cid.h"
#include "wire/pb/pack.h"

namespace kelbrant::pack {

using Id16 = std::array<uint8_t, 16>;

// Both hash the manifest core's canonical encoding and its frames, whose digests have 32 bytes.
Blake3Digest semantic_root(ByteView core, std::span<const pb::PackFrameDescriptor> frames);
Cid semantic_cid(ByteView core, std::span<const pb::PackFrameDescriptor> frames);

// `pack_cid` is the CID in its 36 bytes.

// The group that all installed records of the pack belong to: "pack:" and the CID's text.
std::string installed_group_id(ByteView pack_cid);

// The uuid of an installed record, also as an endpoint of an edge.
Id16 installed_uuid(ByteView pack_cid, ByteView local_id);
// The request id of an install's batch.
Id16 install_request_id(ByteView pack_cid, uint64_t ordinal);
Id16 artifact_request_id(ByteView pack_cid, uint32_t chunk);
// That of the last batch of a removal.
Id16 cleanup_request_id(ByteView pack_cid);

// The uuid of a record's copy in another group.
Id16 forked_uuid(std::string_view group_id, ByteView pack_cid, ByteView local_id);
Id16 fork_request_id(std::string_view group_id, ByteView pack_cid, std::string_view operation_id,
                     uint64_t ordinal);
Id16 fork_operation_id(std::string_view group_id, ByteView pack_cid, std::string_view operation_id);

}  // namespace kelbrant::pack
