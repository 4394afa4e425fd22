// The vector indexes of a shard, one for each kind of vector. They live in memory, and are also
// written to the store, so that a restart need not build them anew.
//
//   auto hits = TRY(indexes.search_filtered(kind, {.vector = embedding, .k = 10}, filter));
//
// The state machine logs each change of a vector in the transaction that makes it. Each search
// first brings the indexes up to date with that log, so it sees every write that was answered
// before it began.
//
// Thread-safe. A registry keeps the store open.

#pragma once

#include <array>
#include <atomic>
#include <chrono>
#include <cstdint>
#include <deque>
#include <memory>
#include <optional>
#include <vector>

#include "base/threads/mutex.h"
#include "base/threads/thread.h"
#include "graph/acl.h"
#include "graph/apply/feed.h"
#include "index/vector/persist.h"
#include "index/vector/query.h"
#include "storage/store.h"

namespace kelbrant::index {

// When the indexes are written to the store: once so many of their ids have changed, or once a
// change has waited so long.
struct PersistPolicy {
  double dirty_fraction = 0.125;  // of the live vectors
  uint64_t dirty_floor = 4096;    // and never fewer than this
  std::chrono::nanoseconds max_interval = std::chrono::seconds(120);
};

// Of the searches of the last five minutes.
struct HnswSearchStats {
  double p50_ms = 0;
  double avg_ms = 0;
  double max_ms = 0;
  uint64_t searches_total = 0;  // since the registry was made
  uint32_t window_secs = 0;
};

struct HnswIndexSize {
  uint32_t shard = 0;
  uint8_t vkind = 0;
  uint64_t node_count = 0;  // tombstones included
  uint64_t live_count = 0;

  bool operator==(const HnswIndexSize&) const = default;
};

class HnswRegistry {
 public:
  // The feed is that of the shard's state machine.
  HnswRegistry(std::shared_ptr<const storage::Store> store, uint32_t shard, graph::Feed& feed);
  ~HnswRegistry();
  HnswRegistry(const HnswRegistry&) = delete;
  HnswRegistry& operator=(const HnswRegistry&) = delete;

  // Until this is called, the indexes are never written to the store.
  void enable_persistence(const PersistPolicy& policy) EXCLUDES(maintain_mutex_);

  // Brings the indexes up to date with whatever has been applied. The first call, and the first
  // after a snapshot has replaced the shard's rows, loads them from the store.
  Result<> maintain() EXCLUDES(maintain_mutex_);

  // To be called after commits, with the applied index of the first. Whoever has changed vectors
  // does the same here, so that no stream of them outruns the searches. Others need not wait.
  Result<> maintain_after_commit(uint64_t first) EXCLUDES(maintain_mutex_);

  // The `k` most similar of the vectors that the filter and `admit` let pass; of equally similar
  // ones those with the smaller uuids. Vectors of another length than the query's are no hits.
  Result<std::vector<VectorHit>> search_filtered_by(uint8_t kind, const VectorQuery& query,
                                                    const graph::AclFilter& filter, Admit admit);
  Result<std::vector<VectorHit>> search_filtered(uint8_t kind, const VectorQuery& query,
                                                 const graph::AclFilter& filter) {
    return search_filtered_by(kind, query, filter, [](const Uuid16&) { return true; });
  }

  // The most common length of the kind's vectors, if none has the given one. Nothing if some do, or
  // if there are no vectors.
  std::optional<size_t> other_length(uint8_t kind, size_t length) const EXCLUDES(indexes_mutex_);

  // Builds the index of a kind anew from the stored vectors, as after all of them have changed, and
  // stores the length that most of them have. The old index serves until then.
  Result<> force_rebuild(uint8_t kind) EXCLUDES(maintain_mutex_);

  // The stored length; nothing if none ever was.
  Result<std::optional<uint32_t>> read_vmeta_dim(uint8_t kind) const;
  Result<> write_vmeta_dim(uint8_t kind, uint32_t dimension) const;

  // Nothing if there was no search lately.
  std::optional<HnswSearchStats> search_stats() const EXCLUDES(latency_mutex_);
  std::vector<HnswIndexSize> index_sizes() const EXCLUDES(indexes_mutex_);

 private:
  class News;
  struct Changes;
  struct Build;
  using Instant = std::chrono::steady_clock::time_point;

  VectorRows rows(uint8_t kind) const { return {*store_, shard_, kind}; }
  std::shared_ptr<VectorIndex> index(uint8_t kind) const EXCLUDES(indexes_mutex_);
  void install(uint8_t kind, std::shared_ptr<VectorIndex> index) EXCLUDES(indexes_mutex_);

  bool is_current() const;
  Result<> catch_up() REQUIRES(maintain_mutex_);
  Result<> follow_news() REQUIRES(maintain_mutex_);
  bool concerns_indexes(const Changes& changes) const REQUIRES(maintain_mutex_);
  Result<> hydrate(rivize::Txn& txn) REQUIRES(maintain_mutex_);
  Result<uint64_t> follow(rivize::Txn& txn, const Changes& changes) REQUIRES(maintain_mutex_);
  Result<> update_tags(rivize::Txn& txn, uint8_t kind, VectorIndex& index, const Changes& changes);
  Result<> renew_where_due(rivize::Txn& txn) REQUIRES(maintain_mutex_);
  bool is_persist_due() const REQUIRES(maintain_mutex_);
  void persist() REQUIRES(maintain_mutex_);
  // Calls `write` with one transaction after another until it returns true. Each is committed
  // without the mutex.
  template <typename Write>
  Result<> write_in_batches(Write write) REQUIRES(maintain_mutex_);

  Result<> rebuild(uint8_t kind) EXCLUDES(maintain_mutex_);
  std::optional<uint8_t> next_renewal() const REQUIRES(maintain_mutex_);
  void work_in_background() EXCLUDES(maintain_mutex_);

  const std::shared_ptr<const storage::Store> store_;
  const uint32_t shard_;
  const std::shared_ptr<News> news_;

  // Held while the indexes are changed or written. Locked before the other two, to avoid deadlocks.
  Mutex maintain_mutex_;
  std::optional<PersistPolicy> policy_ GUARDED_BY(maintain_mutex_);
  uint64_t applied_index_ GUARDED_BY(maintain_mutex_) = 0;  // up to which they follow the log
  std::array<bool, kVectorKinds> has_image_ GUARDED_BY(maintain_mutex_){};  // of this very index
  uint64_t changed_since_persist_ GUARDED_BY(maintain_mutex_) = 0;
  Instant last_persist_ GUARDED_BY(maintain_mutex_);
  bool last_persist_failed_ GUARDED_BY(maintain_mutex_) = false;
  std::vector<Build*> builds_ GUARDED_BY(maintain_mutex_);  // that are under way
  // The `News::told` and `Store::installs` that the indexes are up to date with.
  std::atomic<uint64_t> known_news_ = 0;
  std::atomic<uint64_t> known_installs_ = 0;

  mutable Mutex indexes_mutex_;
  std::array<std::shared_ptr<VectorIndex>, kVectorKinds> indexes_ GUARDED_BY(indexes_mutex_);

  struct Sample {
    Instant at;
    uint64_t micros;
  };
  mutable Mutex latency_mutex_;
  std::deque<Sample> latency_ GUARDED_BY(latency_mutex_);
  std::atomic<uint64_t> searches_total_ = 0;

  // A background thread rebuilds large indexes, and writes them to the store.
  CondVar work_changed_;
  std::array<bool, kVectorKinds> is_renewal_due_ GUARDED_BY(maintain_mutex_){};
  bool is_closing_ GUARDED_BY(maintain_mutex_) = false;
  Thread worker_;
};

}  // namespace kelbrant::index
