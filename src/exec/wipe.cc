#include "exec/wipe.h"

#include <algorithm>
#include <string_view>
#include <vector>

#include "base/clock.h"
#include "storage/scan.h"
#include "wire/codec.h"
#include "wire/pb/projections.h"

namespace kelbrant::exec {
namespace {

using graph::Cf;
using graph::Uuid16;
namespace keys = graph::keys;

// So many nodes and edges go at once. All other writers of the shard wait for them.
constexpr size_t kBatchSize = 1'000;
// Others may add to the group all the while. They must not keep the wipe from its end.
constexpr int kMaxWalks = 5;

// The group whose graph a wipe takes, empty for all of them; nothing if it takes none.
std::optional<std::string_view> wiped_graph(const pb::Effect& effect) {
  if (const pb::WipeGroup* wipe = effect.op.wipe_group()) return wipe->group_id;
  const pb::WipeData* wipe = effect.op.wipe_data();
  if (wipe && wipe->category == pb::WipeCategory::kGraph) return wipe->group_id;
  return std::nullopt;
}

struct Nodes {
  using Access = pb::NodeAccessProjection;
  static constexpr Cf kFamily = Cf::kGNode;
  static pb::Effect deletion(const Uuid16& uuid) {
    return pb::Effect::delete_node({.uuid = uuid.to_bytes(), .detach = true});
  }
};

struct Edges {
  using Access = pb::EdgeAccessProjection;
  static constexpr Cf kFamily = Cf::kGEdge;
  static pb::Effect deletion(const Uuid16& uuid) {
    return pb::Effect::delete_edge({.edge_uuid = uuid.to_bytes()});
  }
};

// The nodes and edges of one group, or of all if `group_id` is empty.
class GraphScope {
 public:
  GraphScope(Engine& engine, std::string_view group_id) : engine_(engine), group_id_(group_id) {}

  Result<bool> is_large() const {
    const size_t nodes = TRY(list<Nodes>({}, kBatchSize + 1)).size();
    return nodes + TRY(list<Edges>({}, kBatchSize + 1)).size() > kBatchSize;
  }

  template <typename Elements>
  EngineResult<> delete_all() const {
    std::vector<Uuid16> page;
    do {
      page = TRY(list<Elements>(page, kBatchSize));
      if (!page.empty()) TRY(delete_these<Elements>(page));
    } while (!page.empty());
    return {};
  }

 private:
  template <typename Elements>
  Result<bool> contains(ByteView row) const {
    const auto access = wire::decode<typename Elements::Access>(row);
    if (!access) return fail(graph::GraphError(access.error()));
    return group_id_.empty() || access->group_id == group_id_;
  }

  // Those behind the last page, in the order of their uuids.
  template <typename Elements>
  Result<std::vector<Uuid16>> list(const std::vector<Uuid16>& last_page, size_t limit) const {
    using storage::Walk;
    const graph::Key all = keys::shard_prefix(engine_.shard());
    const graph::Key after =
        last_page.empty() ? all : keys::uuid_key(engine_.shard(), last_page.back());
    std::vector<Uuid16> page;
    const auto visit = [&](ByteView key, ByteView row) -> Result<Walk> {
      const std::optional<Uuid16> uuid = keys::uuid_from_key(key);
      if (uuid && TRY(contains<Elements>(row))) page.push_back(*uuid);
      return page.size() < limit ? Walk::kContinue : Walk::kStop;
    };
    rivize::Txn txn = engine_.store().begin();
    TRY(storage::scan_prefix_after(txn, engine_.store()[Elements::kFamily], all, after, visit));
    return page;
  }

  // As far as they still belong to the scope once this is their only writer.
  template <typename Elements>
  EngineResult<> delete_these(const std::vector<Uuid16>& page) const {
    const auto build = [&](const storage::Store& store,
                           uint32_t shard) -> Result<pb::EffectsBatch> {
      pb::EffectsBatch batch{.shard_id = shard, .created_at_us = Clock::system().now_us()};
      rivize::Txn txn = store.begin();
      for (const Uuid16& uuid : page) {
        const auto row = TRY(txn.find(store[Elements::kFamily], keys::uuid_key(shard, uuid)));
        if (row && TRY(contains<Elements>(*row))) {
          batch.effects.push_back(Elements::deletion(uuid));
        }
      }
      return batch;
    };
    TRY(engine_.commit_built_batch(build));
    return {};
  }

  Engine& engine_;
  const std::string_view group_id_;
};

}  // namespace

bool is_wipe(const pb::EffectsBatch& batch) {
  return std::ranges::any_of(batch.effects, [](const pb::Effect& effect) {
    return effect.op.wipe_group() != nullptr || effect.op.wipe_data() != nullptr;
  });
}

EngineResult<std::optional<graph::Counts>> wipe_bulk(Engine& engine, const pb::Effect& wipe) {
  const std::optional<std::string_view> group_id = wiped_graph(wipe);
  if (!group_id) return std::nullopt;
  const GraphScope scope(engine, *group_id);
  if (!TRY(scope.is_large())) return std::nullopt;

  if (const auto passed = engine.preflight({.shard_id = engine.shard(), .effects = {wipe}});
      !passed) {
    return fail(ExecError(passed.error()));
  }
  auto before = graph::wipe_group_counts(engine.store(), engine.shard(), *group_id);
  if (!before) return fail(ExecError(before.error()));
  int walks = 0;
  do {
    // Edges first, so that no deletion of a node takes a great many of them along.
    TRY(scope.delete_all<Edges>());
    TRY(scope.delete_all<Nodes>());
  } while (++walks < kMaxWalks && TRY(scope.is_large()));
  return std::move(*before);
}

EngineResult<graph::ApplyReply> commit_wipe(Engine& engine, const pb::EffectsBatch& batch) {
  for (const pb::Effect& effect : batch.effects) TRY(wipe_bulk(engine, effect));
  return engine.commit_built_batch(
      [&](const storage::Store&, uint32_t) -> Result<pb::EffectsBatch> { return batch; });
}

}  // namespace kelbrant::exec
