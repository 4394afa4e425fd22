#include "exec/replica/testing/commands.h"

#include <utility>

#include "base/testing/test.h"
#include "storage/key.h"

namespace kelbrant::exec {
namespace {

using storage::Cf;
using storage::Key;

constexpr Cf kCommands = Cf::kGNode;
constexpr Cf kCounter = Cf::kMState;

Result<uint64_t> read_count(const storage::ShardView& at) {
  const auto row = TRY(at.find(kCounter, Key::of(at.shard)));
  return row ? load_be<uint64_t>(row->data()) : 0;
}

Result<graph::ApplyReply> commit_command(const storage::ShardView& at,
                                         const graph::AppliedMarker& marker,
                                         const pb::EffectsBatch& batch) {
  TRY(at.txn.put(at.store[kCommands], Key::of(at.shard, marker.index), batch.request_id));
  TRY(graph::write_applied_marker(at, marker));
  TRY(at.txn.commit());
  return graph::ApplyReply{marker.index, 1};
}

}  // namespace

pb::EffectsBatch command(std::string text) {
  return {.shard_id = kTestShard, .request_id = std::move(text)};
}

Result<graph::ApplyReply> apply(const raft::RaftNode& group, const pb::EffectsBatch& batch) {
  return std::move(
      apply_in_term(group, {wire::encode(batch)}, group.shared_status().term()).front());
}

Result<graph::ApplyReply> store_command(const storage::Store& store, uint32_t shard,
                                        const graph::AppliedMarker& marker,
                                        const pb::EffectsBatch& batch) {
  rivize::Txn txn = store.begin();
  return commit_command({txn, store, shard}, marker, batch);
}

Result<graph::ApplyReply> count_command(const storage::Store& store, uint32_t shard,
                                        const graph::AppliedMarker& marker,
                                        const pb::EffectsBatch& batch) {
  rivize::Txn txn = store.begin();
  const uint64_t count = TRY(read_count({txn, store, shard})) + 1;
  TRY(txn.put(store[kCounter], Key::of(shard), Key::of(count)));
  return commit_command({txn, store, shard}, marker, batch);
}

std::vector<std::string> stored_commands(const storage::Store& store) {
  std::vector<std::string> commands;
  rivize::Iterator row = store.begin().new_iterator(store[kCommands]);
  for (row.seek_to_first(); row.valid(); row.next()) commands.emplace_back(row.value());
  must(row.status());
  return commands;
}

uint64_t counted_commands(const storage::Store& store, uint32_t shard) {
  rivize::Txn txn = store.begin();
  return must(read_count({txn, store, shard}));
}

}  // namespace kelbrant::exec
