// The full-text index of one shard, in memory: all documents, and a cache of the postings of terms
// that are searched for. It follows the shard's feed, so that a search sees every write that was
// answered before it began.
//
// It reads the store only for what is not in memory: the documents, at first and after
// `on_replaced`, and the postings of terms that are not in the cache.
//
// Thread-safe. Searches (scorer.h) hold the lock only while they take a `TextView`, and share it
// unless the store must be read.

#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "base/bytes.h"
#include "base/threads/mutex.h"
#include "graph/acl.h"
#include "graph/apply/feed.h"
#include "graph/error.h"
#include "index/text/cow.h"
#include "index/text/documents.h"
#include "index/text/posting_cache.h"
#include "index/text/posting_list.h"
#include "index/text/scopes.h"
#include "storage/store.h"

namespace kelbrant::index {

// A term in a field.
struct LeafKey {
  uint8_t field = 0;
  std::string_view term;

  auto operator<=>(const LeafKey&) const = default;
};

// Everything that one search reads, as it was at one moment.
struct TextView {
  Cow<DocumentPages> documents;
  Scopes::Visible visible;
  std::vector<Cow<PostingList>> postings;  // of each leaf, in all scopes
};

class TextIndex final : public graph::FeedFollower {
 public:
  // The store must outlive every search. Postings take at most `cache_bytes`, not counting those
  // that searches are about to read.
  static std::shared_ptr<TextIndex> follow(graph::Feed& feed, const storage::Store& store,
                                           uint32_t shard, size_t cache_bytes);

  // Loads the documents, unless they are loaded. If nobody calls it, the first search does.
  Result<> load() EXCLUDES(mutex_);

  Result<TextView> view(std::span<const LeafKey> leaves, const graph::AclFilter& filter)
      EXCLUDES(mutex_);

  void on_commit(uint64_t applied_index, std::span<const graph::RowChange> changes) override
      EXCLUDES(mutex_);
  void on_replaced() override EXCLUDES(mutex_);

 private:
  struct Resident {
    Documents documents;
    Scopes scopes;
  };

  // A row of a commit that came while the documents were being read.
  struct MissedRow {
    storage::Cf family;
    Bytes key;
    std::optional<Bytes> value;
  };
  using MissedCommit = std::vector<MissedRow>;

  TextIndex(const storage::Store& store, uint32_t shard, size_t cache_bytes)
      : store_(store), shard_(shard), cache_(cache_bytes) {}

  // Nothing if the store must be read for it.
  std::optional<TextView> view_of_resident(std::span<const Bytes> names,
                                           const graph::AclFilter& filter) EXCLUDES(mutex_);

  // All of these release the lock while they read the store, or wait for a thread that does.
  void wait_for_load() REQUIRES(mutex_);
  Result<> load_documents() REQUIRES(mutex_);
  Result<Resident> read_documents() REQUIRES(mutex_);
  Result<> load_terms(std::span<const LeafKey> leaves, std::span<PostingCache::Term* const> terms)
      REQUIRES(mutex_);
  Result<> load_term(const LeafKey& leaf, PostingCache::Term& term) REQUIRES(mutex_);
  Result<PostingList> read_postings(const LeafKey& leaf) REQUIRES(mutex_);

  Result<rivize::Txn> begin_read() const;

  void end_load() REQUIRES(mutex_);
  void forget() REQUIRES(mutex_);
  void forget_postings() REQUIRES(mutex_);
  void apply(std::span<const graph::RowChange> changes) REQUIRES(mutex_);
  void apply_length(const graph::RowChange& row) REQUIRES(mutex_);
  void apply_record(const graph::RowChange& row) REQUIRES(mutex_);
  void apply_posting(const graph::RowChange& row) REQUIRES(mutex_);
  void move_postings(const graph::RowChange& record, Place from, Place to) REQUIRES(mutex_);
  void leave_scope(uint32_t document) REQUIRES(mutex_);
  void enter_scope(uint32_t document, uint32_t scope) REQUIRES(mutex_);

  const storage::Store& store_;
  const uint32_t shard_;

  SharedMutex mutex_;
  std::atomic<uint64_t> loads_ = 0;  // ended loads, of documents or terms
  Resident resident_ GUARDED_BY(mutex_);
  PostingCache cache_ GUARDED_BY(mutex_);
  bool is_loaded_ GUARDED_BY(mutex_) = false;
  bool is_loading_ GUARDED_BY(mutex_) = false;
  std::vector<MissedCommit> missed_ GUARDED_BY(mutex_);
  // Grows when everything is forgotten: a load that began before that is discarded.
  uint64_t replacements_ GUARDED_BY(mutex_) = 0;
  uint64_t installs_ GUARDED_BY(mutex_) = 0;
};

}  // namespace kelbrant::index
