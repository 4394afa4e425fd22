#include "pack/format/identity.h"

#include <limits>
#include <utility>

namespace kelbrant::pack {
namespace {

constexpr std::string_view kRootDomain("radizezur-root-v1\0", 18);

template <std::unsigned_integral T>
Bytes big_endian(T value) {
  Bytes bytes;
  append_be(bytes, value);
  return bytes;
}

template <typename... Parts>
Id16 derive(const Parts&... parts) {
  Blake3 hash;
  (hash.update(parts), ...);
  Id16 id;
  hash.finalize_into(id);
  return id;
}

}  // namespace

Blake3Digest semantic_root(ByteView core, std::span<const pb::PackFrameDescriptor> frames) {
  Blake3 hash;
  hash.update(kRootDomain).update(core);
  Bytes entry;
  for (const pb::PackFrameDescriptor& frame : frames) {
    entry.assign(1, static_cast<char>(std::to_underlying(frame.kind)));
    append_be(entry, frame.ordinal);
    hash.update(entry += frame.digest);
  }
  return hash.finalize();
}

Cid semantic_cid(ByteView core, std::span<const pb::PackFrameDescriptor> frames) {
  return {Cid::Codec::kRaw, Cid::Hash::kBlake3, Bytes(as_view(semantic_root(core, frames)))};
}

std::string installed_group_id(ByteView pack_cid) { return "pack:" + Cid::text_of(pack_cid); }

Id16 installed_uuid(ByteView pack_cid, ByteView local_id) {
  return derive("radizezur/install/v1", pack_cid, local_id);
}

Id16 install_request_id(ByteView pack_cid, uint64_t ordinal) {
  return derive("radizezur/install-request/v1", pack_cid, big_endian(ordinal));
}

Id16 artifact_request_id(ByteView pack_cid, uint32_t chunk) {
  return derive("radizezur/artifact-request/v1", pack_cid, big_endian(chunk));
}

Id16 cleanup_request_id(ByteView pack_cid) {
  Id16 id = install_request_id(pack_cid, std::numeric_limits<uint64_t>::max());
  id[0] ^= 0x80;
  return id;
}

Id16 forked_uuid(std::string_view group_id, ByteView pack_cid, ByteView local_id) {
  return derive("radizezur/fork/v1", group_id, pack_cid, local_id);
}

Id16 fork_request_id(std::string_view group_id, ByteView pack_cid, std::string_view operation_id,
                     uint64_t ordinal) {
  return derive("radizezur/fork-request/v1", group_id, pack_cid, operation_id, big_endian(ordinal));
}

Id16 fork_operation_id(std::string_view group_id, ByteView pack_cid,
                       std::string_view operation_id) {
  return derive("radizezur/fork-operation/v1", group_id, pack_cid, operation_id);
}

}  // namespace kelbrant::pack
