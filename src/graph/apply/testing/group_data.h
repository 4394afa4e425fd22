// Something of every kind that a group can own, to see what wipes leave of it.

#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "graph/builtins/names.h"
#include "graph/types.h"
#include "storage/testing/samples.h"
#include "wire/pb/effects.h"

namespace kelbrant::graph {

// The uuids of `data_of(group, id)`.
inline Uuid16 uuid_in_data(uint8_t id, uint8_t number) {
  Uuid16 uuid = storage::filled_uuid(id);
  uuid.bytes[15] = number;
  return uuid;
}

inline std::vector<pb::Effect> data_of(const std::string& group, uint8_t id) {
  const auto uuid = [&](uint8_t number) { return uuid_in_data(id, number).to_bytes(); };
  const Bytes acl_tag = AclTag::group_for(group).to_bytes();
  const auto entity = [&](uint8_t number, const std::string& name) {
    return pb::Effect::put_node({.uuid = uuid(number),
                                 .labels = {labels::kEntity},
                                 .name = name,
                                 .group_id = group,
                                 .acl_tag = acl_tag,
                                 .created_at_us = 5});
  };
  const auto vector = [&](uint8_t number, uint32_t kind) {
    return pb::Effect::set_vector({.vkind = kind, .uuid = uuid(number), .values = {1, -2.5}});
  };
  const auto checkpoint = [&](uint8_t number) {
    return pb::Effect::put_enrichment(
        {.episode_uuid = uuid(number),
         .checkpoint = pb::EnrichCheckpoint{
             .state = pb::EnrichState::kPending, .session_uuid = uuid(7), .group_id = group}});
  };
  return {
      entity(1, "Ada of " + group),
      entity(2, "Bob of " + group),
      pb::Effect::put_edge({.edge_uuid = uuid(3),
                            .etype = etypes::kRelatesTo,
                            .src = uuid(1),
                            .dst = uuid(2),
                            .name = "knows",
                            .fact = "a fact",
                            .group_id = group,
                            .acl_tag = acl_tag,
                            .t_created_us = 5,
                            .episodes = {storage::filled_uuid(0xe1).to_bytes()}}),
      vector(1, 0),
      vector(1, 2),
      vector(3, 1),
      pb::Effect::put_unique_entity({.group_id = group, .normalized_name = "ada", .uuid = uuid(1)}),
      checkpoint(5),
      checkpoint(6),
      pb::Effect::append_session_message(
          {.session_uuid = uuid(7), .seq = 3, .message = pb::SessionMessage{.content = "hello"}}),
      pb::Effect::put_context_manifest(
          {.session_uuid = uuid(7), .manifest = pb::ContextManifest(), .group_id = group}),
      pb::Effect::put_dream_job(
          {.job_uuid = uuid(9),
           .job = pb::DreamJob{.job_uuid = uuid(9), .scope = pb::DreamScope::group_id(group)}}),
      pb::Effect::put_dream_coeffs({.group_id = group, .coeffs = pb::DreamCoeffs{.bias = 1}}),
      pb::Effect::put_fusion_weights(
          {.group_id = group, .weights = pb::FusionWeights{.weights = {1}, .dims = 1}}),
      pb::Effect::put_tree_ordinal({.parent_uuid = uuid(1), .child_uuid = uuid(2), .ordinal = 1}),
      pb::Effect::put_trigger_sub({.sub = pb::TriggerSub{.sub_uuid = uuid(10), .group_id = group}}),
      pb::Effect::put_pack_fork_marker(
          {.marker_id = uuid(11), .group_id = group, .pack_cid = "cid", .operation_id = "op"}),
  };
}

}  // namespace kelbrant::graph
