// One run of a write script: stages the changes of its clauses and commits them in batches.
//
// A script starts alone in the write gate, and most commit there. One that computes for long is
// overtaken by other writers. It goes on with the state that it began with, and commits only if
// nobody has changed what its changes rest on (conflicts.h). Otherwise it computes again.
//
// Records are changed only here. Before a change is staged in the context's overlay, the stored
// record is checked even if it is hidden from the caller, so that nobody overwrites hidden records.

#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

#include "base/bytes.h"
#include "base/function_ref.h"
#include "base/hash/blake3.h"
#include "cypher/ast.h"
#include "exec/context.h"
#include "exec/outcome.h"
#include "exec/request.h"
#include "exec/shard_router.h"
#include "exec/write/batch.h"
#include "exec/write_gate.h"
#include "graph/applied.h"

namespace kelbrant::exec {

// Where a script's batches go. All of it outlives the run.
struct WriteTarget {
  FunctionRef<Result<>(const pb::EffectsBatch& batch)> preflight;
  // Takes an encoded batch, in the term in which the store was found to be up to date.
  FunctionRef<Result<graph::ApplyReply>(Bytes batch)> propose;
  // Gives ids to new labels and relationship types.
  FunctionRef<Result<>(cypher::ast::Names labels, cypher::ast::Names etypes)> add_names;
  const ShardRouter* router;  // null outside of a cluster
  const Request& request;
  WriteGate::LooseHold& gate;
};

// Runs `compute`, which ends with a commit, and does so again from a newer state of the store if
// others have changed the same records. It gives up after some rounds.
Result<> repeat_if_overtaken(ExecContext& context, const WriteTarget& target,
                             FunctionRef<Result<>()> compute);

class WriteRun {
 public:
  WriteRun(const WriteTarget& target, ExecContext& context) : target_(target), context_(context) {}

  ExecContext& context() { return context_; }

  // --- Changes ---

  // Creates or replaces an element, with the access tag that its group gives it. The uuid is that
  // of the record.
  Result<NodeRef> stage_node(pb::NodeRecord record);
  Result<EdgeRef> stage_edge(pb::EdgeRecord record);

  // Fails if the node still has edges, unless `detach`, which deletes them, too.
  Result<> delete_node(const Uuid16& node, bool detach);
  Result<> delete_edge(const Uuid16& edge);

  Result<> set_vector(const Uuid16& element, uint8_t vector_kind, std::vector<float> values);

  static constexpr size_t kMostLabels = 1000;  // of a node

  // A name that is new to the shard has its id from now on, even if the script fails. To give ids
  // to many labels at once takes no longer than for one.
  Result<> add_names(const std::vector<std::string_view>& labels) const {
    return target_.add_names(labels, {});
  }
  Result<> add_labels(pb::NodeRecord& node, cypher::ast::Names labels) const;
  Result<uint16_t> etype_id(std::string_view name) const;

  // --- Batches ---

  // The stored answer to the same request, if it was executed before.
  Result<std::optional<ExecOutcome>> first_answer();

  // Commits what is staged, if there is anything, together with the answer. Completes its summary.
  Result<> flush(ExecOutcome& answer);

  // The number of a CALL … IN TRANSACTIONS within the script.
  uint64_t new_call() { return calls_++; }

  // Runs `stage`, perhaps more than once, on an empty overlay and commits the result on its own;
  // what was staged before stays uncommitted. Then other writers are let in, and the script goes on
  // from the newest state of the store.
  //
  // `rows` identifies the chunk, so that a repeated request skips it if it was committed before.
  Result<> commit_chunk(const Blake3Digest& rows, FunctionRef<Result<>()> stage);

  // For a chunk: reloads the nodes and relationships in its row. False if other writers have
  // deleted one; elements that the script itself has deleted keep their last state.
  Result<bool> refresh(std::span<RuntimeValue> row);

  // Of the current statement.
  StatementSummary summary;

  uint32_t batches_applied() const { return batches_applied_; }

 private:
  Result<> may_change(ByteView acl_tag, std::string_view group_id) const;
  template <typename Other>
  Result<> may_share_uuid(const std::optional<Other>& other) const;
  Result<> must_be_untouched_outside(const Uuid16& element) const;
  Result<NodeRef> node_before(const Uuid16& node);
  Result<EdgeRef> edge_before(const Uuid16& edge);
  Result<EdgeRef> own_edge_before(const Uuid16& edge);
  Result<bool> has_deleted(const Uuid16& node);
  Result<std::vector<Uuid16>> stored_edges_of(const Uuid16& node);
  template <typename Record>
  Result<Bytes> tag_after(const Record* before, const Record& after) const;
  template <typename Element>
  Result<> keep(const Element& staged, const Overlay::Staged<Element>* before);
  Result<std::optional<uint32_t>> target_shard(const EdgeRef& before, const pb::EdgeRecord& edge);
  Result<std::optional<pb::DedupEntry>> find_reply(rivize::Txn& txn, ByteView request_id) const;
  Bytes chunk_id(const Blake3Digest& rows);
  std::string group_of_request(const Overlay& staged);
  Result<> commit(Overlay& staged, KeptMemory& kept, const Bytes& request_id,
                  const ExecOutcome* answer);
  Result<> settle_facts(const Overlay& staged, Batch& batch) const;
  Result<Bytes> build(Overlay& staged, const Bytes& request_id, const ExecOutcome* answer,
                      rivize::DB::ReadLog& reads);

  const WriteTarget target_;
  ExecContext& context_;
  // What the script has staged outside of the chunk that is running; null outside of chunks.
  const Overlay* outside_ = nullptr;
  KeptMemory staged_memory_;  // of what the overlay holds

  uint64_t calls_ = 0;
  std::map<Blake3Digest, uint64_t> chunks_;  // how often each has come
  std::unordered_set<Uuid16> deleted_by_chunks_;
  std::set<std::string> groups_;  // of the records in all batches, unless the request names one
  uint32_t batches_applied_ = 0;
  uint64_t last_applied_index_ = 0;
};

}  // namespace kelbrant::exec
