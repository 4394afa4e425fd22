#include "rivize/table/cache.h"

#include <algorithm>

#include "base/threads/mutex.h"
#include "rivize/common/striped.h"

namespace kelbrant::rivize {
namespace {

using Name = std::atomic<const CacheItem*>;

// Where a pin names its item. Cells are reused but never freed, so they can be read without a lock.
struct alignas(kCacheLine) Cell {
  Name name = nullptr;
  Cell* next = nullptr;  // among all cells
  Cell* next_free = nullptr;
};

class Cells {
 public:
  // Never destroyed: threads may still hold pins while the process exits.
  static Cells& all() {
    static auto* const cells = new Cells;
    return *cells;
  }

  Cell* take() EXCLUDES(mutex_) {
    const MutexLock lock(mutex_);
    if (free_ != nullptr) return std::exchange(free_, free_->next_free);
    first_ = new Cell{.next = first_};
    return first_;
  }

  void give_back(Cell* cell) EXCLUDES(mutex_) {
    const MutexLock lock(mutex_);
    cell->next_free = std::exchange(free_, cell);
  }

  // Sorted.
  std::vector<const CacheItem*> pinned_items() const {
    std::vector<const CacheItem*> items;
    for (const Cell* cell = first_; cell != nullptr; cell = cell->next) {
      if (const CacheItem* item = cell->name.load()) items.push_back(item);
    }
    std::ranges::sort(items);
    return items;
  }

 private:
  std::atomic<Cell*> first_ = nullptr;
  Mutex mutex_;
  Cell* free_ GUARDED_BY(mutex_) = nullptr;
};

// The free cells of this thread, so that making a pin takes no lock. They have no destructor,
// because other objects of the thread may give back pins while it exits.
thread_local Cell* spare_cells = nullptr;
thread_local size_t room_for_spares = 0;

struct SpareKeeper {
  SpareKeeper() { room_for_spares = 16; }
  ~SpareKeeper() {
    room_for_spares = 0;
    while (spare_cells != nullptr) {
      Cells::all().give_back(std::exchange(spare_cells, spare_cells->next_free));
    }
  }
};

}  // namespace

Name* Pin::take() {
  if (spare_cells != nullptr) [[likely]] {
    ++room_for_spares;
    return &std::exchange(spare_cells, spare_cells->next_free)->name;
  }
  thread_local const SpareKeeper keeper;
  return &Cells::all().take()->name;
}

void Pin::give_back(Name* name) {
  name->store(nullptr, std::memory_order_release);
  auto* const cell = reinterpret_cast<Cell*>(name);
  if (room_for_spares == 0) return Cells::all().give_back(cell);
  --room_for_spares;
  cell->next_free = std::exchange(spare_cells, cell);
}

// Items are destroyed outside the lock: that may close a file, or erase from another cache.
class alignas(kCacheLine) Cache::Shard {
 public:
  using Items = std::vector<std::unique_ptr<CacheItem>>;

  explicit Shard(uint64_t capacity) : capacity_(capacity) {}

  const CacheItem* insert(std::atomic<CacheItem*>& slot, std::unique_ptr<CacheItem> item, Pin& pin)
      EXCLUDES(mutex_) {
    Items unpinned;
    const MutexLock lock(mutex_);
    if (const CacheItem* present = slot.load()) {
      pin.hold(present);
      return present;
    }
    make_room(item->charge_);
    CacheItem* const added = item.release();
    added->slot_ = &slot;
    link(added);
    pin.hold(added);
    slot.store(added);
    // Reading all pins is too much work for every eviction.
    if (evicted_charge_ > capacity_ / 64) unpinned = take_unpinned();
    return added;
  }

  void erase(std::atomic<CacheItem*>& slot) EXCLUDES(mutex_) {
    std::unique_ptr<CacheItem> erased;
    const MutexLock lock(mutex_);
    erased.reset(slot.exchange(nullptr));
    if (erased) unlink(erased.get());
  }

  void evict_all() EXCLUDES(mutex_) {
    const MutexLock lock(mutex_);
    while (oldest_ != nullptr) evict(oldest_);
  }

  void collect() EXCLUDES(mutex_) {
    Items unpinned;
    const MutexLock lock(mutex_);
    if (!evicted_.empty()) unpinned = take_unpinned();
  }

 private:
  // Bounds the work of one insertion when everything is in use.
  static constexpr int kMaxSecondChances = 32;

  void make_room(size_t charge) REQUIRES(mutex_) {
    for (int chances = 0; oldest_ != nullptr && used_ + charge > capacity_;) {
      CacheItem* const item = oldest_;
      if (chances < kMaxSecondChances && item->referenced_.load(std::memory_order_relaxed)) {
        item->referenced_.store(false, std::memory_order_relaxed);
        unlink(item);
        link(item);
        ++chances;
      } else {
        evict(item);
      }
    }
  }

  void evict(CacheItem* item) REQUIRES(mutex_) {
    unlink(item);
    item->slot_->store(nullptr);
    evicted_charge_ += item->charge_;
    evicted_.emplace_back(item);
  }

  Items take_unpinned() REQUIRES(mutex_) {
    const std::vector<const CacheItem*> pinned = Cells::all().pinned_items();
    Items unpinned;
    for (std::unique_ptr<CacheItem>& item : evicted_) {
      if (!std::ranges::binary_search(pinned, item.get())) unpinned.push_back(std::move(item));
    }
    std::erase(evicted_, nullptr);
    evicted_charge_ = 0;
    return unpinned;
  }

  void link(CacheItem* item) REQUIRES(mutex_) {
    item->older_ = newest_;
    item->newer_ = nullptr;
    (newest_ != nullptr ? newest_->newer_ : oldest_) = item;
    newest_ = item;
    used_ += item->charge_;
  }

  void unlink(CacheItem* item) REQUIRES(mutex_) {
    (item->older_ != nullptr ? item->older_->newer_ : oldest_) = item->newer_;
    (item->newer_ != nullptr ? item->newer_->older_ : newest_) = item->older_;
    used_ -= item->charge_;
  }

  const uint64_t capacity_;
  Mutex mutex_;
  CacheItem* oldest_ GUARDED_BY(mutex_) = nullptr;
  CacheItem* newest_ GUARDED_BY(mutex_) = nullptr;
  uint64_t used_ GUARDED_BY(mutex_) = 0;
  Items evicted_ GUARDED_BY(mutex_);
  uint64_t evicted_charge_ GUARDED_BY(mutex_) = 0;  // since the pins were last read
};

Cache::Cache(uint64_t capacity, size_t shards) {
  while (shards_.size() < shards) shards_.push_back(std::make_unique<Shard>(capacity / shards));
}

Cache::~Cache() = default;

const CacheItem* Cache::insert(std::atomic<CacheItem*>& slot, std::unique_ptr<CacheItem> item,
                               Pin& pin) {
  return shard_of(slot).insert(slot, std::move(item), pin);
}

void Cache::erase(std::atomic<CacheItem*>& slot) { shard_of(slot).erase(slot); }

void Cache::clear() {
  for (const auto& shard : shards_) shard->evict_all();
  collect();
}

void Cache::collect() {
  for (const auto& shard : shards_) shard->collect();
}

Cache::Shard& Cache::shard_of(const std::atomic<CacheItem*>& slot) {
  const uint64_t hash = reinterpret_cast<uintptr_t>(&slot) * 0x9e3779b97f4a7c15;
  return *shards_[(hash >> 32) * shards_.size() >> 32];
}

}  // namespace kelbrant::rivize
