// The cluster's catalog of packs: which are installed, which groups mount them, and which scope id
// each one owns.
//
// The commands at the end apply only if the stored rows are as their sender expects. Otherwise they
// write nothing and return the conflict. Records are compared by their encodings.

#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

#include "meta/rows.h"
#include "wire/pb/pack.h"

namespace kelbrant::meta {

Result<std::optional<pb::InstalledPack>> read_installed_pack(Txn& txn, const Store& store,
                                                             ByteView cid);
Result<std::optional<pb::PackScopeBinding>> read_pack_scope(Txn& txn, const Store& store,
                                                            uint64_t scope_id);

// The same undecoded, for callers that tell a damaged row from a failed read.
Result<std::optional<Bytes>> read_installed_pack_bytes(Txn& txn, const Store& store, ByteView cid);
Result<std::optional<Bytes>> read_pack_scope_bytes(Txn& txn, const Store& store, uint64_t scope_id);

// The scope id for a pack: always the same, unless another pack has taken it.
Result<uint64_t> first_available_scope(Txn& txn, const Store& store, ByteView cid);

// One page of a listing. A page size of 0 counts as 1, so that every walk ends.
struct InstalledPackPage {
  std::vector<pb::InstalledPack> packs;
  bool done = true;
};

// In the order of their CIDs, from behind `after` up to and including `through`. A walk ends at the
// pack that was the last when it began, so packs that are added meanwhile cannot prolong it.
Result<InstalledPackPage> list_installed_packs_page_through(Txn& txn, const Store& store,
                                                            std::optional<ByteView> after,
                                                            ByteView through, size_t page_size);
Result<std::optional<Bytes>> last_installed_pack_cid(Txn& txn, const Store& store);

// The length of a mount's group id has two bytes in its key.
inline constexpr size_t kMaxMountGroupSize = 0xffff;

// The most mounts of a group, and of all groups of a search together.
inline constexpr size_t kMaxMounts = 256;

// The keys of the rows, for those who report a damaged one. With an empty CID, the last is what the
// keys of all the group's mounts begin with.
storage::Key installed_pack_key(ByteView cid);
storage::Key pack_scope_key(uint64_t scope_id);
Result<storage::Key> pack_mount_key(std::string_view group_id, ByteView cid);

// The functions for the mounts of one group fail if its id is longer than `kMaxMountGroupSize`.

Result<std::optional<pb::PackMount>> read_pack_mount(Txn& txn, const Store& store,
                                                     std::string_view group_id, ByteView cid);

struct PackMountPage {
  std::vector<pb::PackMount> mounts;
  bool done = true;
};

// In the order of their CIDs, from behind `after`.
Result<PackMountPage> read_group_mounts_page(Txn& txn, const Store& store,
                                             std::string_view group_id,
                                             std::optional<ByteView> after, size_t page_size);

// The same undecoded.
struct RawPackMountRow {
  Bytes cid;
  Bytes value;
};
struct RawPackMountPage {
  std::vector<RawPackMountRow> rows;
  bool done = true;
};
Result<RawPackMountPage> read_group_mount_raw_rows_page(Txn& txn, const Store& store,
                                                        std::string_view group_id,
                                                        std::optional<ByteView> after,
                                                        size_t page_size);

// The groups that have mounted the pack, as its keys name them: long names are cut.
Result<std::vector<std::string>> groups_with_mount(Txn& txn, const Store& store, ByteView cid);

using PackConflict = std::optional<pb::PackMetaConflict>;

Result<PackConflict> reserve_pack_install(Txn& txn, const Store& store,
                                          const pb::InstalledPack& pack,
                                          const pb::PackScopeBinding& binding);
Result<PackConflict> transition_installed_pack(Txn& txn, const Store& store,
                                               const pb::InstalledPack& pack);

// If the group has no room for another mount, the conflict names no existing pack.
Result<PackConflict> write_pack_mount_unless_deleting(Txn& txn, const Store& store,
                                                      const pb::PackMount& mount);

Result<PackConflict> delete_pack_mount(Txn& txn, const Store& store, std::string_view group_id,
                                       ByteView cid);
Result<PackConflict> replace_pack_mount(Txn& txn, const Store& store,
                                        const pb::ReplacePackMount& command);
Result<PackConflict> claim_pack_deletion(Txn& txn, const Store& store,
                                         const pb::ClaimPackDeletion& command);

}  // namespace kelbrant::meta
