#include "exec/context.h"

#include <bit>
#include <utility>

#include "graph/adjacency.h"
#include "graph/records.h"
#include "storage/keys.h"

namespace kelbrant::exec {

ExecContext::ExecContext(const storage::Store& store, uint32_t shard, rivize::Txn txn,
                         AclScope scope, const Params& params)
    : store(store), shard(shard), txn(std::move(txn)), scope(std::move(scope)) {
  params_.reserve(params.size());
  for (const auto& [name, value] : params) params_.try_emplace(name, value);
}

Result<NodeRef> ExecContext::load_node(const Uuid16& uuid) {
  const storage::Key key = storage::keys::node_key(shard, uuid);
  return decode_node(uuid, TRY(txn.find(store[storage::Cf::kGNode], key)));
}

Result<NodeRef> ExecContext::decode_node(const Uuid16& uuid, std::optional<ByteView> row) const {
  TRY(check_wanted());
  if (const auto* staged = overlay.node(uuid)) return staged->record;
  if (!row) return nullptr;
  auto record = TRY(wire::decode<pb::NodeRecord>(*row));
  if (!scope.admits(record)) return nullptr;
  return std::make_shared<const Node>(uuid, std::move(record));
}

Result<EdgeRef> ExecContext::load_edge(const Uuid16& uuid) {
  TRY(check_wanted());
  if (const auto* staged = overlay.edge(uuid)) return staged->record;
  std::optional<pb::EdgeRecord> record = TRY(graph::get_edge(at(), uuid));
  if (!record || !scope.admits(*record)) return nullptr;
  return std::make_shared<const Edge>(uuid, *std::move(record));
}

Result<EdgeRef> ExecContext::find_edge(const Uuid16& uuid) {
  EdgeRef edge = TRY(load_edge(uuid));
  return edge && asks_all_shards && TRY(is_copy(*edge)) ? nullptr : edge;
}

Result<bool> ExecContext::is_copy(const Edge& edge) {
  if (!edge.record.group_id.empty() || edge.record.dst_shard) return false;  // copies have neither
  if (overlay.edge(edge.uuid)) return false;  // only what belongs here can be staged
  return !TRY(graph::owns_edge(at(), edge.uuid));
}

Result<std::optional<std::vector<float>>> ExecContext::load_vector(uint8_t vector_kind,
                                                                   const Uuid16& element) {
  const auto row =
      TRY(txn.find(store[storage::Cf::kVVec], storage::keys::vec_key(shard, vector_kind, element)));
  if (!row) return std::nullopt;
  if (row->size() % sizeof(float) != 0) {
    return fail(graph::malformed("v_vec embedding is not a whole f32 blob"));
  }
  std::vector<float> vector(row->size() / sizeof(float));
  for (size_t i = 0; i < vector.size(); ++i) {
    vector[i] = std::bit_cast<float>(load_le<uint32_t>(&(*row)[i * sizeof(float)]));
  }
  return vector;
}

}  // namespace kelbrant::exec
