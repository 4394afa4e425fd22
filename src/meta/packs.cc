#include "meta/packs.h"

#include <algorithm>
#include <limits>
#include <string>
#include <utility>

#include "base/hash/blake3.h"
#include "graph/error.h"
#include "graph/rows.h"
#include "storage/scan.h"

namespace kelbrant::meta {
namespace {

using pb::PackState;
using storage::Key;
using storage::Walk;

constexpr std::string_view kScopeContext = "radizezur/scope/v1";

// What stands before the id in the key of a row.
constexpr size_t kTagSize = storage::keys::kShardSize + sizeof(StateTag);

template <typename T>
bool same(const T& a, const T& b) {
  return wire::encode(a) == wire::encode(b);
}

template <typename T>
bool same(const std::optional<T>& stored, const T& expected) {
  return stored && same(*stored, expected);
}

Result<> write_installed_pack(Txn& txn, const Store& store, const pb::InstalledPack& pack) {
  return put_record(txn, store, installed_pack_key(pack.pack_cid), pack);
}

bool can_mount(std::string_view group_id) { return group_id.size() <= kMaxMountGroupSize; }

Result<> write_pack_mount(Txn& txn, const Store& store, const pb::PackMount& mount) {
  const Key key = TRY(pack_mount_key(mount.group_id, mount.pack_cid));
  return put_record(txn, store, key, mount);
}

// An existing mount is only replaced.
Result<bool> has_room_for(Txn& txn, const Store& store, const pb::PackMount& mount) {
  const Key key = TRY(pack_mount_key(mount.group_id, mount.pack_cid));
  if (TRY(graph::get_optional(txn, m_state(store), key))) return true;
  const auto page =
      TRY(read_group_mount_raw_rows_page(txn, store, mount.group_id, std::nullopt, kMaxMounts));
  return page.rows.size() < kMaxMounts;
}

// Takes rows until the page is full, and notes whether more follow.
template <typename Row, typename Read>
auto into_page(std::vector<Row>& page, bool& done, size_t page_size, Read read) {
  return [&page, &done, limit = std::max<size_t>(page_size, 1), read](
             ByteView key, ByteView value) -> Result<Walk> {
    done = page.size() < limit;
    if (!done) return Walk::kStop;
    page.push_back(TRY(read(key, value)));
    return Walk::kContinue;
  };
}

bool can_follow(PackState next, PackState stored) {
  switch (stored) {
    using enum PackState;
    case kStaging:
      return next == kStaging || next == kFailed || next == kInstalling;
    case kInstalling:
      return next == kReady || next == kFailed || next == kInstalling;
    case kFailed:
      return next == kFailed || next == kInstalling;
    case kDeleting:
      return next == kDeleting || next == kTombstoned;
    default:
      return false;
  }
}

// The part of a pack's row that stays the same after its reservation.
pb::InstalledPack without_progress(pb::InstalledPack pack) {
  pack.state = {};
  pack.installed_through_ordinal = 0;
  pack.error_code.clear();
  return pack;
}

}  // namespace

Key installed_pack_key(ByteView cid) { return m_state_key(StateTag::kInstalledPack, cid); }

Key pack_scope_key(uint64_t scope_id) { return m_state_key(StateTag::kPackScope, scope_id); }

Result<Key> pack_mount_key(std::string_view group_id, ByteView cid) {
  if (!can_mount(group_id)) {
    return fail(Error(Error::kInvalidArgument,
                      "invalid arguments: pack mount group_id exceeds u16 key length"));
  }
  const storage::KeyText group(group_id);
  return m_state_key(StateTag::kPackMount, static_cast<uint16_t>(group.view().size()), group, cid);
}

Result<std::optional<pb::InstalledPack>> read_installed_pack(Txn& txn, const Store& store,
                                                             ByteView cid) {
  return graph::get_record<pb::InstalledPack>(txn, m_state(store), installed_pack_key(cid));
}

Result<std::optional<pb::PackScopeBinding>> read_pack_scope(Txn& txn, const Store& store,
                                                            uint64_t scope_id) {
  return graph::get_record<pb::PackScopeBinding>(txn, m_state(store), pack_scope_key(scope_id));
}

Result<std::optional<Bytes>> read_installed_pack_bytes(Txn& txn, const Store& store, ByteView cid) {
  return graph::get_optional(txn, m_state(store), installed_pack_key(cid));
}

Result<std::optional<Bytes>> read_pack_scope_bytes(Txn& txn, const Store& store,
                                                   uint64_t scope_id) {
  return graph::get_optional(txn, m_state(store), pack_scope_key(scope_id));
}

Result<uint64_t> first_available_scope(Txn& txn, const Store& store, ByteView cid) {
  for (uint64_t attempt = 0; attempt <= std::numeric_limits<uint32_t>::max(); ++attempt) {
    Bytes number;
    append_be(number, static_cast<uint32_t>(attempt));
    const Blake3Digest digest =
        Blake3().update(kScopeContext).update(cid).update(number).finalize();
    const auto scope_id = load_be<uint64_t>(digest.data());
    const auto binding = TRY(read_pack_scope(txn, store, scope_id));
    if (!binding || binding->pack_cid == cid) return scope_id;
  }
  return fail(Error(Error::kResourceExhausted, "all u32 Radizezur scope candidates are occupied"));
}

Result<InstalledPackPage> list_installed_packs_page_through(Txn& txn, const Store& store,
                                                            std::optional<ByteView> after,
                                                            ByteView through, size_t page_size) {
  InstalledPackPage page;
  if (after && *after >= through) return page;
  const Key from = installed_pack_key(after.value_or(""));
  const Key to = installed_pack_key(through);
  const auto read = [](ByteView key, ByteView row) -> Result<pb::InstalledPack> {
    auto pack = TRY(wire::decode<pb::InstalledPack>(row));
    if (key != installed_pack_key(pack.pack_cid)) {
      return fail(graph::malformed("installed-pack key/value CID mismatch"));
    }
    return pack;
  };
  TRY(storage::scan(
      txn.new_iterator_bounded(
          m_state(store), after ? rivize::Bound::excluded(from) : rivize::Bound::included(from),
          rivize::Bound::included(to)),
      into_page(page.packs, page.done, page_size, read)));
  return page;
}

Result<std::optional<Bytes>> last_installed_pack_cid(Txn& txn, const Store& store) {
  rivize::Iterator packs = storage::key_iterator(txn, m_state(store), installed_pack_key(""));
  packs.seek_to_last();
  TRY(packs.status());
  if (!packs.valid()) return std::nullopt;
  return Bytes(packs.key().substr(kTagSize));
}

Result<std::optional<pb::PackMount>> read_pack_mount(Txn& txn, const Store& store,
                                                     std::string_view group_id, ByteView cid) {
  const Key key = TRY(pack_mount_key(group_id, cid));
  return graph::get_record<pb::PackMount>(txn, m_state(store), key);
}

Result<RawPackMountPage> read_group_mount_raw_rows_page(Txn& txn, const Store& store,
                                                        std::string_view group_id,
                                                        std::optional<ByteView> after,
                                                        size_t page_size) {
  const Key group = TRY(pack_mount_key(group_id, ""));
  RawPackMountPage page;
  const auto read = [&](ByteView key, ByteView value) -> Result<RawPackMountRow> {
    return RawPackMountRow{Bytes(key.substr(group.size())), Bytes(value)};
  };
  const auto visit = into_page(page.rows, page.done, page_size, read);
  if (after) {
    const Key last = TRY(pack_mount_key(group_id, *after));
    TRY(storage::scan_prefix_after(txn, m_state(store), group, last, visit));
  } else {
    TRY(storage::scan_prefix(txn, m_state(store), group, visit));
  }
  return page;
}

Result<PackMountPage> read_group_mounts_page(Txn& txn, const Store& store,
                                             std::string_view group_id,
                                             std::optional<ByteView> after, size_t page_size) {
  const auto raw = TRY(read_group_mount_raw_rows_page(txn, store, group_id, after, page_size));
  PackMountPage page{.done = raw.done};
  for (const RawPackMountRow& row : raw.rows) {
    page.mounts.push_back(TRY(wire::decode<pb::PackMount>(row.value)));
    const pb::PackMount& mount = page.mounts.back();
    if (mount.group_id != group_id || mount.pack_cid != row.cid) {
      return fail(graph::malformed("pack-mount key/value identity mismatch"));
    }
  }
  return page;
}

Result<std::vector<std::string>> groups_with_mount(Txn& txn, const Store& store, ByteView cid) {
  std::vector<std::string> groups;
  const Key all = m_state_key(StateTag::kPackMount);
  TRY(storage::scan(storage::key_iterator(txn, m_state(store), all), [&](ByteView key, ByteView) {
    const auto group_size = load_be<uint16_t>(&key[kTagSize]);
    key.remove_prefix(kTagSize + sizeof group_size);
    if (key.substr(group_size) == cid) groups.emplace_back(key.substr(0, group_size));
  }));
  return groups;
}

Result<PackConflict> reserve_pack_install(Txn& txn, const Store& store,
                                          const pb::InstalledPack& pack,
                                          const pb::PackScopeBinding& binding) {
  const uint64_t scope_id = binding.pack_scope_id;
  if (pack.pack_cid != binding.pack_cid || pack.pack_scope_id != scope_id ||
      pack.state != PackState::kStaging || pack.installed_through_ordinal != 0) {
    return pb::PackMetaConflict{scope_id, pack.pack_cid, binding.pack_cid};
  }
  const auto stored = TRY(read_installed_pack(txn, store, pack.pack_cid));
  if (stored && !same(*stored, pack)) {
    return pb::PackMetaConflict{scope_id, pack.pack_cid, stored->pack_cid};
  }
  const auto bound = TRY(read_pack_scope(txn, store, scope_id));
  if (bound && !same(*bound, binding)) {
    return pb::PackMetaConflict{scope_id, binding.pack_cid, bound->pack_cid};
  }
  TRY(write_installed_pack(txn, store, pack));
  TRY(put_record(txn, store, pack_scope_key(scope_id), binding));
  return std::nullopt;
}

Result<PackConflict> transition_installed_pack(Txn& txn, const Store& store,
                                               const pb::InstalledPack& pack) {
  const auto stored = TRY(read_installed_pack(txn, store, pack.pack_cid));
  pb::PackMetaConflict conflict{pack.pack_scope_id, pack.pack_cid, {}};
  if (!stored) return conflict;
  conflict.existing_pack_cid = stored->pack_cid;

  if (stored->state == PackState::kReady || stored->state == PackState::kTombstoned) {
    if (same(*stored, pack)) return std::nullopt;
    return conflict;
  }
  if (!can_follow(pack.state, stored->state) ||
      pack.installed_through_ordinal < stored->installed_through_ordinal ||
      !same(without_progress(*stored), without_progress(pack))) {
    return conflict;
  }
  TRY(write_installed_pack(txn, store, pack));
  return std::nullopt;
}

Result<PackConflict> write_pack_mount_unless_deleting(Txn& txn, const Store& store,
                                                      const pb::PackMount& mount) {
  if (!can_mount(mount.group_id)) return pb::PackMetaConflict();
  const auto pack = TRY(read_installed_pack(txn, store, mount.pack_cid));
  if (pack && (pack->state == PackState::kDeleting || pack->state == PackState::kTombstoned)) {
    return pb::PackMetaConflict{mount.pack_scope_id, mount.pack_cid, mount.pack_cid};
  }
  if (!TRY(has_room_for(txn, store, mount))) {
    return pb::PackMetaConflict{mount.pack_scope_id, mount.pack_cid, {}};
  }
  TRY(write_pack_mount(txn, store, mount));
  return std::nullopt;
}

Result<PackConflict> delete_pack_mount(Txn& txn, const Store& store, std::string_view group_id,
                                       ByteView cid) {
  if (!can_mount(group_id)) return pb::PackMetaConflict();
  TRY(txn.remove(m_state(store), TRY(pack_mount_key(group_id, cid))));
  return std::nullopt;
}

Result<PackConflict> replace_pack_mount(Txn& txn, const Store& store,
                                        const pb::ReplacePackMount& command) {
  if (!command.expected_mount || !command.replacement_mount || !command.expected_current_pack ||
      !command.expected_target_pack) {
    return pb::PackMetaConflict();
  }
  const pb::PackMount& from = *command.expected_mount;
  const pb::PackMount& to = *command.replacement_mount;
  const pb::InstalledPack& current = *command.expected_current_pack;
  const pb::InstalledPack& target = *command.expected_target_pack;
  if (!can_mount(from.group_id) || !can_mount(to.group_id)) return pb::PackMetaConflict();

  const auto describes = [](const pb::InstalledPack& pack, const pb::PackMount& mount) {
    return pack.state == PackState::kReady && pack.pack_cid == mount.pack_cid &&
           pack.pack_scope_id == mount.pack_scope_id;
  };
  // A trust weight that is NaN fails the comparisons, too.
  const bool is_sound = !from.group_id.empty() && from.group_id == to.group_id &&
                        from.pack_cid != to.pack_cid && describes(current, from) &&
                        describes(target, to) && to.trust_weight >= 0 && to.trust_weight <= 1;

  const auto owns_its_scope = [&](const pb::PackMount& mount) -> Result<bool> {
    const auto binding = TRY(read_pack_scope(txn, store, mount.pack_scope_id));
    return binding && binding->pack_cid == mount.pack_cid;
  };
  const bool is_current =
      is_sound && same(TRY(read_pack_mount(txn, store, from.group_id, from.pack_cid)), from) &&
      same(TRY(read_installed_pack(txn, store, from.pack_cid)), current) &&
      same(TRY(read_installed_pack(txn, store, to.pack_cid)), target) &&
      TRY(owns_its_scope(from)) && TRY(owns_its_scope(to)) &&
      !TRY(read_pack_mount(txn, store, to.group_id, to.pack_cid));
  if (!is_current) {
    return pb::PackMetaConflict{target.pack_scope_id, target.pack_cid, current.pack_cid};
  }
  TRY(delete_pack_mount(txn, store, from.group_id, from.pack_cid));
  TRY(write_pack_mount(txn, store, to));
  return std::nullopt;
}

Result<PackConflict> claim_pack_deletion(Txn& txn, const Store& store,
                                         const pb::ClaimPackDeletion& command) {
  if (!command.deleting_pack || !command.expected_pack) return pb::PackMetaConflict();
  const pb::InstalledPack& deleting = *command.deleting_pack;
  const pb::InstalledPack& expected = *command.expected_pack;
  pb::PackMetaConflict conflict{deleting.pack_scope_id, deleting.pack_cid, deleting.pack_cid};

  pb::InstalledPack claimed = expected;
  claimed.state = PackState::kDeleting;
  claimed.error_code.clear();
  if ((expected.state != PackState::kReady && expected.state != PackState::kFailed) ||
      !same(deleting, claimed)) {
    return conflict;
  }
  const auto stored = TRY(read_installed_pack(txn, store, deleting.pack_cid));
  if (same(stored, deleting)) return std::nullopt;
  conflict.existing_pack_cid = stored ? stored->pack_cid : Bytes();
  if (!same(stored, expected) || !TRY(groups_with_mount(txn, store, deleting.pack_cid)).empty()) {
    return conflict;
  }
  TRY(write_installed_pack(txn, store, deleting));
  return std::nullopt;
}

}  // namespace kelbrant::meta
