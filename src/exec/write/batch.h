// What one commit changes. Whoever builds it sees the shard as the commit will find it, and adds
// effects in the order in which they are to be applied. The engine knows the rest.
//
//   engine.commit({CommitMode::kForeground, group_id}, [&](Batch& batch) -> Result<> {
//     auto node = TRY(graph::get_node(batch.at, uuid));
//     if (!node) return {};  // then nothing is committed
//     node->name = name;
//     batch.add(pb::Effect::put_node(*std::move(node)));
//     return {};
//   });
//
// Where the changes of a group's records build on each other, `GraphChanges` adds them (changes.h).

#pragma once

#include <optional>
#include <utility>

#include "graph/takeover.h"
#include "storage/shard_view.h"
#include "wire/pb/effects.h"
#include "wire/pb/records.h"

namespace kelbrant::exec {

// What it creates has the time of the batch, `created_at_us`. One with a `request_id` changes
// nothing if another with that id was committed within a day.
struct Batch : pb::EffectsBatch {
  explicit Batch(const storage::ShardView& at, pb::WriteOrigin origin = pb::WriteOrigin::kNormal);

  void add(pb::Effect effect) { effects.push_back(std::move(effect)); }

  // Removes what others have stored under a uuid that is derived from the owner's data.
  Result<> make_room(const storage::Uuid16& uuid, const graph::Owner& owner);

  // Stores a node under such a uuid.
  Result<> put(pb::NodeRecord node);

  // Nothing if nothing was added.
  std::optional<pb::EffectsBatch> take();

  const storage::ShardView at;
};

}  // namespace kelbrant::exec
