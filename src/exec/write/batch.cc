#include "exec/write/batch.h"

#include <algorithm>
#include <iterator>

#include "base/clock.h"

namespace kelbrant::exec {

Batch::Batch(const storage::ShardView& at, pb::WriteOrigin origin)
    : pb::EffectsBatch{.shard_id = at.shard,
                       .created_at_us = Clock::system().now_us(),
                       .write_origin = origin},
      at(at) {}

Result<> Batch::make_room(const storage::Uuid16& uuid, const graph::Owner& owner) {
  std::ranges::move(TRY(graph::take_over(at, uuid, owner)), std::back_inserter(effects));
  return {};
}

Result<> Batch::put(pb::NodeRecord node) {
  TRY(make_room(storage::Uuid16::load(node.uuid.data()), graph::Owner::of(node)));
  add(pb::Effect::put_node(std::move(node)));
  return {};
}

std::optional<pb::EffectsBatch> Batch::take() {
  if (effects.empty() && request_id.empty()) return std::nullopt;
  return std::move(static_cast<pb::EffectsBatch&>(*this));
}

}  // namespace kelbrant::exec
