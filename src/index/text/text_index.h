// What full-text searches of one shard read, held in memory: all documents, and the postings of the
// terms that people ask for. It follows the shard's feed, so that a search sees every write that
// was answered before it began.
//
// Rows of the store are read only for what is not here: the documents, once at first and again when
// so much has changed at once that the feed does not tell it; and the postings of a term, when it
// is asked for and has left the cache.
//
// Any number of threads share it. Searches hold its lock only to begin, and share it unless they
// have to read the store; `scorer.h` has them.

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
#include "graph/text/tokenizer.h"
#include "index/text/cow.h"
#include "index/text/documents.h"
#include "index/text/posting_cache.h"
#include "index/text/posting_list.h"
#include "index/text/scopes.h"
#include "index/text/scorer_error.h"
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
  // The store outlives every search. Postings take no more than the given bytes, but for those that
  // searches are about to read.
  static std::shared_ptr<TextIndex> follow(graph::Feed& feed, const storage::Store& store,
                                           uint32_t shard, size_t cache_bytes);

  // Reads the documents, unless they are here. If nobody calls it, the first search does.
  ScorerResult<> load() EXCLUDES(mutex_);

  ScorerResult<TextView> view(std::span<const LeafKey> leaves, const graph::AclFilter& filter)
      EXCLUDES(mutex_);

  void on_commit(uint64_t applied_index, std::span<const graph::RowChange> changes) override
      EXCLUDES(mutex_);
  void on_replaced() override EXCLUDES(mutex_);

 private:
  struct Resident {
    Documents documents;
    Scopes scopes;
  };

  // What a commit has told while the documents were being read.
  struct MissedRow {
    storage::Cf family;
    Bytes key;
    std::optional<Bytes> value;
  };
  using MissedCommit = std::vector<MissedRow>;

  TextIndex(const storage::Store& store, uint32_t shard, size_t cache_bytes)
      : store_(store), shard_(shard), cache_(cache_bytes) {}

  // Nothing if it takes more than is here.
  std::optional<TextView> view_of_resident(std::span<const Bytes> names,
                                           const graph::AclFilter& filter) EXCLUDES(mutex_);

  // All of these let go of the lock while they read the store, or wait for others who do.
  void wait_for_load() REQUIRES(mutex_);
  ScorerResult<> load_documents() REQUIRES(mutex_);
  ScorerResult<Resident> read_documents() REQUIRES(mutex_);
  ScorerResult<> load_terms(std::span<const LeafKey> leaves,
                            std::span<PostingCache::Term* const> terms) REQUIRES(mutex_);
  ScorerResult<> load_term(const LeafKey& leaf, PostingCache::Term& term) REQUIRES(mutex_);
  ScorerResult<PostingList> read_postings(const LeafKey& leaf) REQUIRES(mutex_);

  ScorerResult<rivize::Txn> begin_read() const;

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
  const graph::Tokenizer tokenizer_{};

  SharedMutex mutex_;
  std::atomic<uint64_t> loads_ = 0;  // that have ended, for those who wait for one
  Resident resident_ GUARDED_BY(mutex_);
  PostingCache cache_ GUARDED_BY(mutex_);
  bool is_loaded_ GUARDED_BY(mutex_) = false;
  bool is_loading_ GUARDED_BY(mutex_) = false;
  std::vector<MissedCommit> missed_ GUARDED_BY(mutex_);
  // What was read before a replacement is of no use after it.
  uint64_t replacements_ GUARDED_BY(mutex_) = 0;
  uint64_t installs_ GUARDED_BY(mutex_) = 0;
};

}  // namespace kelbrant::index
