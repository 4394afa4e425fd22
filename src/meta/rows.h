// The rows in which the meta group keeps what all nodes must agree on. They lie in the family
// `m_state` of the meta store, as shard 0; docs/meta.md lists them.
//
// Only the group's state machine writes them. Every node with a replica may read them, in any
// transaction of its meta store. The state of packs and of language models has headers of its own.

#pragma once

#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

#include "base/bytes.h"
#include "graph/error.h"
#include "meta/slot_map.h"
#include "rivize/txn.h"
#include "storage/keys.h"
#include "storage/store.h"
#include "wire/codec.h"
#include "wire/pb/meta.h"
#include "wire/pb/records.h"

namespace kelbrant::meta {

using rivize::Txn;
using storage::Store;

inline constexpr uint32_t kMetaShard = 0;

enum class StateTag : uint8_t {
  kNode = 1,
  kShard = 2,
  kOwnerSlots = 3,
  kContentSlots = 4,
  kSchemaMap = 5,
  kEpoch = 6,
  kSplit = 7,
  kRevocation = storage::keys::tag::kRevocation,
  kShardLoad = 11,
  kGroupPolicy = 12,
  kKeyring = 13,
  kSettings = 14,
  kLlmConfig = 15,
  kPromptOverrides = 16,
  kDesiredLeader = 17,
  kLeaderHandoff = 18,
  kDesiredReplicas = 19,
  kInstalledPack = 20,
  kPackMount = 21,
  kPackScope = 22,
};

// The id of a row whose kind has only one is empty.
template <typename... Id>
storage::Key m_state_key(StateTag tag, const Id&... id) {
  return storage::Key::of(kMetaShard, tag, id...);
}

inline rivize::ColumnFamily& m_state(const Store& store) { return store[storage::Cf::kMState]; }

template <wire::Message Record>
Result<> put_record(Txn& txn, const Store& store, const storage::Key& key, const Record& record) {
  return txn.put(m_state(store), key, wire::encode(record));
}

// Fails while a snapshot replaces the rows: one that is missing may be among those still to come.
Result<> require_all_rows(Txn& txn, const Store& store);

// The routing epoch grows whenever slots move. 0 at first.
Result<uint64_t> read_epoch(Txn& txn, const Store& store);
Result<> write_epoch(Txn& txn, const Store& store, uint64_t epoch);
Result<uint64_t> bump_epoch(Txn& txn, const Store& store);

// Nothing until slots have been assigned. Any namespace but that of contents means the owners.
Result<std::optional<SlotMap>> read_slot_map(Txn& txn, const Store& store, pb::SlotNamespace which);
Result<> write_slot_map(Txn& txn, const Store& store, pb::SlotNamespace which, const SlotMap& map);

Result<pb::SchemaMap> read_schema_map(Txn& txn, const Store& store);
Result<> write_schema_map(Txn& txn, const Store& store, const pb::SchemaMap& map);

// The lists come in ascending order of their ids, without any row that cannot be decoded: one bad
// row must not hide the rest of the cluster.

Result<std::vector<pb::NodeInfo>> read_nodes(Txn& txn, const Store& store);
Result<> write_node(Txn& txn, const Store& store, const pb::NodeInfo& node);

Result<std::vector<pb::ShardInfo>> read_shards(Txn& txn, const Store& store);
Result<> write_shard(Txn& txn, const Store& store, const pb::ShardInfo& shard);

Result<std::optional<pb::SplitRecord>> read_split(Txn& txn, const Store& store, uint32_t shard_b);
Result<std::vector<pb::SplitRecord>> read_splits(Txn& txn, const Store& store);
Result<> write_split(Txn& txn, const Store& store, const pb::SplitRecord& split);

Result<std::vector<pb::ShardLoad>> read_shard_loads(Txn& txn, const Store& store);
Result<> write_shard_load(Txn& txn, const Store& store, const pb::ShardLoad& load);

Result<std::vector<pb::DesiredLeader>> read_desired_leaders(Txn& txn, const Store& store);
Result<> write_desired_leader(Txn& txn, const Store& store, const pb::DesiredLeader& leader);

Result<std::vector<pb::DesiredReplicas>> read_desired_replicas(Txn& txn, const Store& store);
Result<> write_desired_replicas(Txn& txn, const Store& store, const pb::DesiredReplicas& replicas);

Result<std::optional<pb::LeaderHandoff>> read_leader_handoff(Txn& txn, const Store& store);
Result<> write_leader_handoff(Txn& txn, const Store& store, const pb::LeaderHandoff& handoff);
Result<> clear_leader_handoff(Txn& txn, const Store& store);

// Fails where `require_all_rows` does.
Result<bool> is_revoked(Txn& txn, const Store& store, ByteView delegation_cid);
Result<> write_revocation(Txn& txn, const Store& store, ByteView delegation_cid,
                          const pb::RevocationRecord& revocation);

Result<std::optional<pb::GroupPolicy>> read_group_policy(Txn& txn, const Store& store,
                                                         std::string_view group_id);
Result<> write_group_policy(Txn& txn, const Store& store, const pb::GroupPolicy& policy);

Result<std::optional<pb::Keyring>> read_keyring(Txn& txn, const Store& store);
Result<> write_keyring(Txn& txn, const Store& store, const pb::Keyring& keyring);
// False, and nothing is written, if the ring has another key of this id: replacing it would make
// all that it has sealed unreadable.
Result<bool> install_active_key(Txn& txn, const Store& store, uint32_t key_id, ByteView key);

Result<std::optional<pb::SettingsOverrides>> read_settings(Txn& txn, const Store& store);
Result<> apply_setting(Txn& txn, const Store& store, const pb::SetSetting& setting);

}  // namespace kelbrant::meta
