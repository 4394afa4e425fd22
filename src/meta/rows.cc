#include "meta/rows.h"

#include <limits>
#include <utility>

#include "graph/rows.h"
#include "storage/scan.h"
#include "storage/snapshot/snapshot.h"

namespace kelbrant::meta {
namespace {

template <wire::Message Record, typename... Id>
Result<std::optional<Record>> read_one(Txn& txn, const Store& store, StateTag tag,
                                       const Id&... id) {
  return graph::get_record<Record>(txn, m_state(store), m_state_key(tag, id...));
}

template <wire::Message Record>
Result<std::vector<Record>> read_all(Txn& txn, const Store& store, StateTag tag) {
  std::vector<Record> records;
  TRY(storage::scan_prefix(txn, m_state(store), m_state_key(tag), [&](ByteView, ByteView row) {
    if (auto record = wire::decode<Record>(row)) records.push_back(std::move(*record));
  }));
  return records;
}

StateTag slots_tag(pb::SlotNamespace which) {
  return which == pb::SlotNamespace::kContent ? StateTag::kContentSlots : StateTag::kOwnerSlots;
}

}  // namespace

Result<uint64_t> read_epoch(Txn& txn, const Store& store) {
  const auto row = TRY(txn.find(m_state(store), m_state_key(StateTag::kEpoch)));
  return row && row->size() == sizeof(uint64_t) ? load_le<uint64_t>(row->data()) : 0;
}

Result<> write_epoch(Txn& txn, const Store& store, uint64_t epoch) {
  Bytes row;
  append_le(row, epoch);
  return txn.put(m_state(store), m_state_key(StateTag::kEpoch), row);
}

Result<uint64_t> bump_epoch(Txn& txn, const Store& store) {
  uint64_t epoch = TRY(read_epoch(txn, store));
  if (epoch != std::numeric_limits<uint64_t>::max()) ++epoch;
  TRY(write_epoch(txn, store, epoch));
  return epoch;
}

Result<std::optional<SlotMap>> read_slot_map(Txn& txn, const Store& store,
                                             pb::SlotNamespace which) {
  const auto map = TRY(read_one<pb::SlotMap>(txn, store, slots_tag(which)));
  return map.transform(SlotMap::from_proto);
}

Result<> write_slot_map(Txn& txn, const Store& store, pb::SlotNamespace which, const SlotMap& map) {
  return put_record(txn, store, m_state_key(slots_tag(which)), map.to_proto());
}

Result<pb::SchemaMap> read_schema_map(Txn& txn, const Store& store) {
  return TRY(read_one<pb::SchemaMap>(txn, store, StateTag::kSchemaMap)).value_or(pb::SchemaMap());
}

Result<> write_schema_map(Txn& txn, const Store& store, const pb::SchemaMap& map) {
  return put_record(txn, store, m_state_key(StateTag::kSchemaMap), map);
}

Result<std::vector<pb::NodeInfo>> read_nodes(Txn& txn, const Store& store) {
  return read_all<pb::NodeInfo>(txn, store, StateTag::kNode);
}

Result<> write_node(Txn& txn, const Store& store, const pb::NodeInfo& node) {
  return put_record(txn, store, m_state_key(StateTag::kNode, node.node_id), node);
}

Result<std::vector<pb::ShardInfo>> read_shards(Txn& txn, const Store& store) {
  auto shards = TRY(read_all<pb::ShardInfo>(txn, store, StateTag::kShard));
  // No node could start that took a forged row of the meta group for a shard.
  std::erase_if(shards, [](const auto& shard) { return shard.shard_id == kMetaShard; });
  return shards;
}

Result<> write_shard(Txn& txn, const Store& store, const pb::ShardInfo& shard) {
  return put_record(txn, store, m_state_key(StateTag::kShard, shard.shard_id), shard);
}

Result<std::optional<pb::SplitRecord>> read_split(Txn& txn, const Store& store, uint32_t shard_b) {
  return read_one<pb::SplitRecord>(txn, store, StateTag::kSplit, shard_b);
}

Result<std::vector<pb::SplitRecord>> read_splits(Txn& txn, const Store& store) {
  return read_all<pb::SplitRecord>(txn, store, StateTag::kSplit);
}

Result<> write_split(Txn& txn, const Store& store, const pb::SplitRecord& split) {
  return put_record(txn, store, m_state_key(StateTag::kSplit, split.shard_b), split);
}

Result<std::vector<pb::ShardLoad>> read_shard_loads(Txn& txn, const Store& store) {
  return read_all<pb::ShardLoad>(txn, store, StateTag::kShardLoad);
}

Result<> write_shard_load(Txn& txn, const Store& store, const pb::ShardLoad& load) {
  return put_record(txn, store, m_state_key(StateTag::kShardLoad, load.shard_id), load);
}

Result<std::vector<pb::DesiredLeader>> read_desired_leaders(Txn& txn, const Store& store) {
  return read_all<pb::DesiredLeader>(txn, store, StateTag::kDesiredLeader);
}

Result<> write_desired_leader(Txn& txn, const Store& store, const pb::DesiredLeader& leader) {
  return put_record(txn, store, m_state_key(StateTag::kDesiredLeader, leader.shard_id), leader);
}

Result<std::vector<pb::DesiredReplicas>> read_desired_replicas(Txn& txn, const Store& store) {
  return read_all<pb::DesiredReplicas>(txn, store, StateTag::kDesiredReplicas);
}

Result<> write_desired_replicas(Txn& txn, const Store& store, const pb::DesiredReplicas& replicas) {
  return put_record(txn, store, m_state_key(StateTag::kDesiredReplicas, replicas.shard_id),
                    replicas);
}

Result<std::optional<pb::LeaderHandoff>> read_leader_handoff(Txn& txn, const Store& store) {
  return read_one<pb::LeaderHandoff>(txn, store, StateTag::kLeaderHandoff);
}

Result<> write_leader_handoff(Txn& txn, const Store& store, const pb::LeaderHandoff& handoff) {
  return put_record(txn, store, m_state_key(StateTag::kLeaderHandoff), handoff);
}

Result<> clear_leader_handoff(Txn& txn, const Store& store) {
  return txn.remove(m_state(store), m_state_key(StateTag::kLeaderHandoff));
}

Result<> require_all_rows(Txn& txn, const Store& store) {
  return storage::require_all_rows({txn, store, kMetaShard});
}

Result<bool> is_revoked(Txn& txn, const Store& store, ByteView delegation_cid) {
  TRY(require_all_rows(txn, store));
  const auto key = storage::keys::revocation_key(kMetaShard, delegation_cid);
  return TRY(txn.find(m_state(store), key)).has_value();
}

Result<> write_revocation(Txn& txn, const Store& store, ByteView delegation_cid,
                          const pb::RevocationRecord& revocation) {
  return put_record(txn, store, storage::keys::revocation_key(kMetaShard, delegation_cid),
                    revocation);
}

Result<std::optional<pb::GroupPolicy>> read_group_policy(Txn& txn, const Store& store,
                                                         std::string_view group_id) {
  return read_one<pb::GroupPolicy>(txn, store, StateTag::kGroupPolicy, storage::KeyText(group_id));
}

Result<> write_group_policy(Txn& txn, const Store& store, const pb::GroupPolicy& policy) {
  const storage::KeyText group(policy.group_id);
  return put_record(txn, store, m_state_key(StateTag::kGroupPolicy, group), policy);
}

Result<std::optional<pb::Keyring>> read_keyring(Txn& txn, const Store& store) {
  return read_one<pb::Keyring>(txn, store, StateTag::kKeyring);
}

Result<> write_keyring(Txn& txn, const Store& store, const pb::Keyring& keyring) {
  return put_record(txn, store, m_state_key(StateTag::kKeyring), keyring);
}

Result<bool> install_active_key(Txn& txn, const Store& store, uint32_t key_id, ByteView key) {
  pb::Keyring keyring = TRY(read_keyring(txn, store)).value_or(pb::Keyring());
  if (*keyring.keys.try_emplace(key_id, key).first != std::pair(key_id, Bytes(key))) return false;
  keyring.active_key_id = key_id;
  TRY(write_keyring(txn, store, keyring));
  return true;
}

Result<std::optional<pb::SettingsOverrides>> read_settings(Txn& txn, const Store& store) {
  return read_one<pb::SettingsOverrides>(txn, store, StateTag::kSettings);
}

Result<> apply_setting(Txn& txn, const Store& store, const pb::SetSetting& setting) {
  pb::SettingsOverrides settings = TRY(read_settings(txn, store)).value_or(pb::SettingsOverrides());
  if (setting.reset) {
    settings.values.erase(std::string_view(setting.key));
  } else {
    settings.values.insert_or_assign(setting.key, setting.value);
  }
  return put_record(txn, store, m_state_key(StateTag::kSettings), settings);
}

}  // namespace kelbrant::meta
