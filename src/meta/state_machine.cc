#include "meta/state_machine.h"

#include <algorithm>
#include <utility>

#include "graph/names.h"
#include "meta/llm_config.h"
#include "meta/packs.h"

namespace kelbrant::meta {
namespace {

Result<> apply_assign_slots(Txn& txn, const Store& store, const pb::AssignSlots& command) {
  SlotMap map = TRY(read_slot_map(txn, store, command.namespace_)).value_or(SlotMap());
  for (const pb::SlotAssignment& assignment : command.assignments) {
    if (assignment.slot < kSlotCount) map.shards[assignment.slot] = assignment.shard;
  }
  TRY(write_slot_map(txn, store, command.namespace_, map));
  TRY(bump_epoch(txn, store));
  return {};
}

Result<pb::MetaReply> intern_name(Txn& txn, const Store& store, const pb::InternName& command) {
  pb::SchemaMap names = graph::migrate_stored(TRY(read_schema_map(txn, store)));
  const bool is_etype = command.namespace_ == pb::SchemaNamespace::kEtype;
  const graph::Interned interned = is_etype ? graph::intern_etype(names, command.name)
                                            : graph::intern_label(names, command.name);
  if (interned.newly_assigned) TRY(write_schema_map(txn, store, names));
  return pb::MetaReply::interned({.id = interned.id,
                                  .epoch = TRY(read_epoch(txn, store)),
                                  .newly_assigned = interned.newly_assigned});
}

Result<> apply_split_shard(Txn& txn, const Store& store, const pb::SplitShard& command) {
  TRY(write_split(txn, store,
                  {.shard_a = command.shard_a,
                   .shard_b = command.shard_b,
                   .moving_slots = command.moving_slots,
                   .members = command.members,
                   .state = pb::SplitState::kPreparing}));
  const uint64_t epoch = TRY(read_epoch(txn, store));
  return write_shard(txn, store,
                     {.shard_id = command.shard_b,
                      .kind = pb::ShardKind::kOwner,
                      .slots = static_cast<uint32_t>(command.moving_slots.size()),
                      .members = command.members,
                      .leader_hint = command.members.empty() ? 0 : command.members.front(),
                      .epoch = epoch});
}

Result<> apply_advance_split(Txn& txn, const Store& store, const pb::AdvanceSplit& command) {
  auto split = TRY(read_split(txn, store, command.shard_b));
  if (!split) return {};
  const pb::SplitState before = std::exchange(split->state, command.state);
  TRY(write_split(txn, store, *split));

  using enum pb::SplitState;
  if (command.state != kCleanup || before == kCleanup || before == kDone) return {};
  pb::AssignSlots flip{.namespace_ = pb::SlotNamespace::kOwner};
  for (const uint32_t slot : split->moving_slots) {
    flip.assignments.push_back({.slot = slot, .shard = split->shard_b});
  }
  return apply_assign_slots(txn, store, flip);
}

Result<> apply_leader_handoff(Txn& txn, const Store& store,
                              const pb::RequestLeaderHandoff& command) {
  // The target may be node 0.
  const bool names_one = command.handoff && command.handoff->shard_id != 0;
  if (!names_one || command.clear) return clear_leader_handoff(txn, store);
  return write_leader_handoff(txn, store, *command.handoff);
}

Result<VersionConflict> apply_rotate_node_key(Txn& txn, const Store& store,
                                              const pb::RotateNodeKey& command) {
  if (command.if_absent && TRY(read_keyring(txn, store))) return std::nullopt;
  if (TRY(install_active_key(txn, store, command.key_id, command.key))) return std::nullopt;
  return pb::Conflict();
}

// An absent record changes nothing.
template <typename Record>
Result<> write_if_present(Txn& txn, const Store& store, const std::optional<Record>& record,
                          Result<> (*write)(Txn&, const Store&, const Record&)) {
  return record ? write(txn, store, *record) : Result<>();
}

Result<> apply_register_node(Txn& txn, const Store& store, const pb::RegisterNode& command) {
  if (!command.keep_standing) return write_if_present(txn, store, command.node, write_node);
  if (!command.node) return {};
  for (pb::NodeInfo& stored : TRY(read_nodes(txn, store))) {
    if (stored.node_id != command.node->node_id) continue;
    stored.addr = command.node->addr;
    stored.build = command.node->build;
    return write_node(txn, store, stored);
  }
  return {};
}

}  // namespace

Result<pb::MetaReply> apply_command(Txn& txn, const Store& store, const pb::MetaCommand& command) {
  VersionConflict conflict;
  PackConflict pack_conflict;
  const pb::MetaCommand::Cmd& cmd = command.cmd;
  switch (cmd.arm()) {
    using enum pb::MetaCommand::Cmd::Arm;
    case kNone:
      break;
    case kRegisterNode:
      TRY(apply_register_node(txn, store, *cmd.register_node()));
      break;
    case kUpsertShard:
      TRY(write_if_present(txn, store, cmd.upsert_shard()->shard, write_shard));
      break;
    case kAssignSlots:
      TRY(apply_assign_slots(txn, store, *cmd.assign_slots()));
      break;
    case kInternName:
      return intern_name(txn, store, *cmd.intern_name());
    case kBumpEpoch:
      TRY(bump_epoch(txn, store));
      break;
    case kSplitShard:
      TRY(apply_split_shard(txn, store, *cmd.split_shard()));
      break;
    case kAdvanceSplit:
      TRY(apply_advance_split(txn, store, *cmd.advance_split()));
      break;
    case kRevoke: {
      const pb::Revoke& revoke = *cmd.revoke();
      TRY(write_revocation(txn, store, revoke.cid,
                           {revoke.revoked_at_us, revoke.by, revoke.reason}));
      break;
    }
    case kReportShardLoad:
      TRY(write_if_present(txn, store, cmd.report_shard_load()->load, write_shard_load));
      break;
    case kSetGroupPolicy:
      TRY(write_if_present(txn, store, cmd.set_group_policy()->policy, write_group_policy));
      break;
    case kRotateNodeKey:
      conflict = TRY(apply_rotate_node_key(txn, store, *cmd.rotate_node_key()));
      break;
    case kSetSetting:
      TRY(apply_setting(txn, store, *cmd.set_setting()));
      break;
    case kUpsertProvider:
      conflict = TRY(apply_upsert_provider(txn, store, *cmd.upsert_provider()));
      break;
    case kRemoveProvider:
      conflict = TRY(apply_remove_provider(txn, store, *cmd.remove_provider()));
      break;
    case kSetProviderCatalog:
      conflict = TRY(apply_set_provider_catalog(txn, store, *cmd.set_provider_catalog()));
      break;
    case kSetModelAllowed:
      conflict = TRY(apply_set_model_allowed(txn, store, *cmd.set_model_allowed()));
      break;
    case kAssignRole:
      conflict = TRY(apply_assign_role(txn, store, *cmd.assign_role()));
      break;
    case kClearRole:
      conflict = TRY(apply_clear_role(txn, store, *cmd.clear_role()));
      break;
    case kSetEmbedder:
      conflict = TRY(apply_set_embedder(txn, store, *cmd.set_embedder()));
      break;
    case kSetChatgptTokens:
      conflict = TRY(apply_set_chatgpt_tokens(txn, store, *cmd.set_chatgpt_tokens()));
      break;
    case kSetPromptOverride:
      conflict = TRY(apply_set_prompt_override(txn, store, *cmd.set_prompt_override()));
      break;
    case kClearPromptOverride:
      conflict = TRY(apply_clear_prompt_override(txn, store, *cmd.clear_prompt_override()));
      break;
    case kSetDesiredLeader:
      TRY(write_if_present(txn, store, cmd.set_desired_leader()->desired, write_desired_leader));
      break;
    case kRequestLeaderHandoff:
      TRY(apply_leader_handoff(txn, store, *cmd.request_leader_handoff()));
      break;
    case kSetDesiredReplicas:
      TRY(write_if_present(txn, store, cmd.set_desired_replicas()->desired,
                           write_desired_replicas));
      break;
    case kReservePackInstall: {
      const auto& [pack, binding] = *cmd.reserve_pack_install();
      if (pack && binding) {
        pack_conflict = TRY(reserve_pack_install(txn, store, *pack, *binding));
      }
      break;
    }
    case kPutInstalledPack:
      if (const auto& pack = cmd.put_installed_pack()->installed_pack) {
        pack_conflict = TRY(transition_installed_pack(txn, store, *pack));
      }
      break;
    case kPutPackMount:
      if (const auto& mount = cmd.put_pack_mount()->mount) {
        pack_conflict = TRY(write_pack_mount_unless_deleting(txn, store, *mount));
      }
      break;
    case kDeletePackMount: {
      const auto& [group_id, cid] = *cmd.delete_pack_mount();
      pack_conflict = TRY(delete_pack_mount(txn, store, group_id, cid));
      break;
    }
    case kReplacePackMount:
      pack_conflict = TRY(replace_pack_mount(txn, store, *cmd.replace_pack_mount()));
      break;
    case kClaimPackDeletion:
      pack_conflict = TRY(claim_pack_deletion(txn, store, *cmd.claim_pack_deletion()));
      break;
  }
  if (conflict) return pb::MetaReply::conflict(*conflict);
  if (pack_conflict) return pb::MetaReply::pack_conflict(*std::move(pack_conflict));
  return pb::MetaReply::ack({.epoch = TRY(read_epoch(txn, store))});
}

}  // namespace kelbrant::meta
