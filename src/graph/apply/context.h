// The state that the effects of one batch share while they are applied, in order, in one
// transaction. All handlers take it as their first argument. Nothing here comes from a clock, a
// random source or a setting of this node: every replica must write the same bytes.

#pragma once

#include <cstdint>
#include <unordered_set>

#include "graph/error.h"
#include "graph/types.h"
#include "wire/pb/effects.h"
#include "wire/pb/records.h"

namespace kelbrant::graph {

// The most that one batch may write, as `Txn::size_of_writes` counts it: with its overhead, each
// row takes some 300 bytes. Every replica holds all of that in memory until the commit, and again
// at each restart. Others wait meanwhile: for 1.4 us a row, so for three quarters of a second.
inline constexpr uint64_t kMaxWrites = uint64_t{160} << 20;

// Why a batch is applied. Before it is proposed it is only tried out, and for an estimate its words
// are counted but not indexed, which would take longer than all else. What is reported to operators
// waits until the commit.
enum class Purpose : uint8_t { kCommit, kTrial, kEstimate };

// What a batch may read of rows whose number depends on the stored data.
class ScanBudget {
 public:
  explicit ScanBudget(uint64_t rows = 1'000'000'000, uint64_t bytes = uint64_t{1} << 40)
      : rows_(rows), bytes_(bytes) {}

  // For one row. What is absent costs nothing.
  Result<> charge(uint64_t bytes) {
    if (rows_ == 0) return fail(resource_limit("row-count"));
    if (bytes_ < bytes) return fail(resource_limit("byte-count"));
    --rows_;
    bytes_ -= bytes;
    return {};
  }

 private:
  uint64_t rows_;
  uint64_t bytes_;
};

struct ApplyContext : ShardView {
  const pb::WriteOrigin write_origin;
  const uint64_t log_index;  // of the batch; keys of `v_log` begin with it

  const Purpose purpose = Purpose::kCommit;
  const uint64_t max_writes = kMaxWrites;

  pb::SchemaMap new_names{};  // that the batch has brought (new_names.h)
  ScanBudget scans{};
  uint64_t vector_ops = 0;  // so far, in this batch

  // A merge cannot be done in parts. So in its batch the rows that edges have in `g_edge_incidence`
  // do not count against `max_writes`.
  bool has_merge = false;
  uint64_t uncounted_writes = 0;

  // What an estimate has left out, at the most, and the hashes of the words that it has counted.
  uint64_t omitted_writes = 0;
  std::unordered_set<uint64_t> counted_words{};
};

// To be called after each change whose size depends on stored data.
inline Result<> check_writes(const ApplyContext& ctx) {
  const uint64_t counted = ctx.txn.size_of_writes() - ctx.uncounted_writes;
  if (counted + ctx.omitted_writes <= ctx.max_writes) return {};
  return fail(too_large_write());
}

}  // namespace kelbrant::graph
