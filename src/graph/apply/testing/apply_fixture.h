// The fixture of tests that change a shard as its group's log does: batch by batch, through the
// state machine.

#pragma once

#include <cstdint>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "graph/apply/batch.h"
#include "graph/builtins/names.h"
#include "graph/testing/shard_fixture.h"
#include "wire/pb/effects.h"

namespace kelbrant::graph {

// A shard and its place in the log.
class AppliedShard {
 public:
  explicit AppliedShard(const Store& store, uint32_t shard) : store_(store), shard_(shard) {}

  Result<ApplyReply> apply(pb::EffectsBatch batch) {
    batch.shard_id = shard_;
    return machine_.apply_committed(store_, shard_, AppliedMarker::of_entry(++index_, 1), batch);
  }
  Result<ApplyReply> apply(std::vector<pb::Effect> effects) {
    return apply(pb::EffectsBatch{.effects = std::move(effects)});
  }

  StateMachine& machine() { return machine_; }

 private:
  const Store& store_;
  const uint32_t shard_;
  uint64_t index_ = 0;
  StateMachine machine_;
};

class ApplyTest : public ShardTest {
 protected:
  static inline const Uuid16 kAda = filled_uuid(0xa1);
  static inline const Uuid16 kBob = filled_uuid(0xb1);

  static pb::Effect put_entity(const Uuid16& node, std::string_view name,
                               std::string_view group = "g") {
    return pb::Effect::put_node({.uuid = node.to_bytes(),
                                 .labels = {labels::kEntity},
                                 .name = std::string(name),
                                 .group_id = std::string(group),
                                 .acl_tag = AclTag::group_for(group).to_bytes(),
                                 .created_at_us = 5});
  }

  static pb::EdgeRecord edge(const Uuid16& uuid, const Uuid16& src, const Uuid16& dst,
                             std::string_view name = "knows", std::string_view group = "g") {
    return {.edge_uuid = uuid.to_bytes(),
            .etype = etypes::kRelatesTo,
            .src = src.to_bytes(),
            .dst = dst.to_bytes(),
            .name = std::string(name),
            .fact = "a fact",
            .group_id = std::string(group),
            .acl_tag = AclTag::group_for(group).to_bytes(),
            .t_created_us = 5,
            .episodes = {filled_uuid(0xe1).to_bytes()}};
  }

  static pb::Effect set_vector(const Uuid16& element, uint32_t kind) {
    return pb::Effect::set_vector({.vkind = kind, .uuid = element.to_bytes(), .values = {1, -2.5}});
  }

  Result<ApplyReply> apply(std::vector<pb::Effect> effects) {
    return log.apply(std::move(effects));
  }

  // The rows of a shard without those that outlive their elements: docids and their counter, the
  // histories of deleted edges, the log of vector changes, the running counters of groups, and the
  // place in the log.
  static storage::ShardRows live_rows(const Store& store, uint32_t shard = kShard) {
    storage::ShardRows rows = storage::shard_rows(store, shard);
    std::erase_if(rows, [&](const auto& row) {
      static const std::set<Cf> kLasting = {Cf::kSMeta, Cf::kDDocid, Cf::kVLog, Cf::kCoherence};
      const auto& [family, key] = row.first;
      const auto history = keys::parse_edge_history_value(row.second);
      return kLasting.contains(family) ||
             (family == Cf::kXGroup && keys::lists_deleted_edge(key)) ||
             (history && history->state == storage::EdgeState::kTombstoned);
    });
    return rows;
  }

  AppliedShard log{*store, kShard};
};

}  // namespace kelbrant::graph
