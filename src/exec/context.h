// One statement's or search's view of a shard: one state of the store, what the caller may see, the
// parameters, and what the statement itself has changed. Nodes, edges and vectors are loaded only
// here, so that nothing shows a record that is out of scope, or an old state of one just written.

#pragma once

#include <cstdint>
#include <optional>
#include <stop_token>
#include <string_view>
#include <vector>

#include "base/threads/computing_turn.h"
#include "exec/error.h"
#include "exec/overlay.h"
#include "exec/params.h"
#include "exec/query_memory.h"
#include "exec/value.h"
#include "graph/acl.h"
#include "graph/builtins/names.h"
#include "graph/read_mode.h"
#include "graph/types.h"
#include "index/text/scorer.h"
#include "index/text/text_index.h"
#include "index/vector/registry.h"

namespace kelbrant::exec {

using graph::AclScope;
using graph::has_ended;

// Fails once the caller has cancelled.
inline Result<> check_wanted(const std::stop_token& caller) {
  return caller.stop_requested() ? fail(abandoned()) : Result<>();
}

struct ScanStats {
  uint64_t entries_read = 0;    // rows that scans fetched
  uint64_t records_loaded = 0;  // records that scans loaded as candidates

  bool operator==(const ScanStats&) const = default;
};

// What a full-text search has found, the best first, and how much it was asked for.
struct TextHits {
  std::vector<index::TextHit> hits;
  uint64_t limit = 0;
};

class ExecContext {
 public:
  // The caller has made sure that `txn` is fresh enough. The store outlives the context.
  ExecContext(const storage::Store& store, uint32_t shard, rivize::Txn txn, AclScope scope,
              const Params& params);

  // Null if the element does not exist, the statement has deleted it, or it is out of scope. Staged
  // records are returned whatever the scope.
  Result<NodeRef> load_node(const Uuid16& uuid);
  Result<EdgeRef> load_edge(const Uuid16& uuid);

  // `load_edge` for one that was not reached from one of its ends. Where all shards are asked, it
  // counts only on the one that it belongs to.
  Result<EdgeRef> find_edge(const Uuid16& uuid);

  // Whether the relationship is only a copy, by which it is found on the shard of its target, too.
  // It belongs to the shard of its source, which sends it again, so that a change of the copy would
  // be lost.
  Result<bool> is_copy(const Edge& edge);

  // `load_node` for a scan that has looked up the node's row already.
  Result<NodeRef> decode_node(const Uuid16& uuid, std::optional<ByteView> row) const;

  // The committed embedding of this kind. Checks no scope: load the element first.
  Result<std::optional<std::vector<float>>> load_vector(uint8_t vector_kind, const Uuid16& element);

  // Whether `read_mode` shows the edge. Only facts (RELATES_TO edges) depend on time. `Edge` may be
  // any type with the `etype` and the times of a record.
  template <typename Edge = pb::EdgeRecord>
  bool is_visible(const Edge& edge) const;

  // Called for each loaded element and each evaluated expression, and in all long loops.
  Result<> check_wanted() const {
    ComputingTurn::renew();
    constexpr uint32_t kChecksBetweenLooks = 4096;
    if (++checks_ % kChecksBetweenLooks == 0 && txn.is_overdue()) return fail(reads_too_long());
    return exec::check_wanted(stop);
  }

  // Null if it is not set.
  const RuntimeValue* param(std::string_view name) const { return params_.get(name); }

  storage::ShardView at() { return {txn, store, shard}; }

  const storage::Store& store;
  const uint32_t shard;
  rivize::Txn txn;
  AclScope scope;
  graph::ReadMode read_mode;  // every stored edge, unless a search sets it
  // Whether all shards are asked, and their answers merged (fanout.h). Then the statement's
  // full-text search leaves its hits here.
  bool asks_all_shards = false;
  TextHits text_hits;
  Overlay overlay;
  ScanStats stats;
  QueryMemory memory;
  std::stop_token stop;  // of the caller
  // Both are null where a statement runs without an engine.
  index::TextIndex* text_index = nullptr;
  index::HnswRegistry* vector_indexes = nullptr;

 private:
  wire::Map<std::string, RuntimeValue> params_;
  mutable uint32_t checks_ = 0;
};

template <typename Edge>
bool ExecContext::is_visible(const Edge& edge) const {
  if (edge.etype != graph::etypes::kRelatesTo) return true;
  const int64_t at = read_mode.at_us;
  switch (read_mode.kind) {
    case graph::ReadMode::Kind::kAll:
      return true;
    case graph::ReadMode::Kind::kCurrent:
      return !has_ended(edge, at);
    case graph::ReadMode::Kind::kAsOf:
      return graph::was_true(edge, at);
    case graph::ReadMode::Kind::kTxAt:
      return edge.t_created_us <= at && !(edge.t_expired_us && *edge.t_expired_us <= at);
  }
  fatal("a read mode has a kind");
}

}  // namespace kelbrant::exec
