// Everything there is to read at one moment: the memtables and tables of all families. A view never
// changes; a rotation, flush or merge publishes a new one. So a reader takes one reference and then
// needs no lock, and sees no flush or merge half done.

#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "base/clock.h"
#include "base/function_ref.h"
#include "base/threads/mutex.h"
#include "rivize/common/striped.h"
#include "rivize/error.h"
#include "rivize/levels/levels.h"
#include "rivize/memtable/memtable.h"

namespace kelbrant::rivize {

struct FamilyView {
  // The value that a reader at `seq` sees; it lies in a memtable or in `buffer`.
  Result<std::optional<ByteView>> find(const LookupKey& key, uint64_t seq, const Clock& clock,
                                       Bytes& buffer) const;

  // Whether the key has a version of any kind above `seq`.
  Result<bool> written_after(const LookupKey& key, uint64_t seq) const;
  // The same for those in memtables, up to the sequence `through`.
  bool written_in_memory(const LookupKey& key, uint64_t after, uint64_t through) const;

  std::vector<std::shared_ptr<const Memtable>> memtables;  // the newest first
  std::shared_ptr<const Levels> levels;

  // Every write above this sequence since the open is still in a memtable. It does not follow from
  // the tables: a merge may have dropped the newest flushed version.
  uint64_t flushed_seq = 0;
};

// By the families' slots.
using View = std::vector<FamilyView>;

// May be used from any thread. Readers on different threads share no lock and no reference count.
class CurrentView {
 public:
  CurrentView();

  std::shared_ptr<const View> get();

  // Whether a view that the caller holds is still the current one.
  bool is(const View* view) const { return view == address_; }

  // Publishes a changed copy. When this returns, `get` gives nothing older.
  void update(FunctionRef<void(View&)> change) EXCLUDES(update_mutex_);

 private:
  struct alignas(kCacheLine) Stripe {
    Mutex mutex;
    std::shared_ptr<const View> view GUARDED_BY(mutex);
  };

  std::array<Stripe, kStripeCount> stripes_;
  std::atomic<const View*> address_ = nullptr;

  Mutex update_mutex_;  // taken before that of a stripe
  std::shared_ptr<const View> view_ GUARDED_BY(update_mutex_) = std::make_shared<View>();
};

}  // namespace kelbrant::rivize
