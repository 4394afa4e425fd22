// The cache for the open files, indexes and data blocks of tables. A hit takes no lock, and hardly
// ever writes to memory that another thread reads.
//
// There are no keys. The owner of an item has a `CacheSlot` for it, such as a table's index for
// each of its blocks, and a lookup is a load of that slot. The reader announces the item in a `Pin`
// of its own (a hazard pointer); an evicted item is freed once no pin names it. Only misses take a
// lock. Eviction gives items that were used since the last pass a second chance.

#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

namespace kelbrant::rivize {

class CacheItem {
 public:
  explicit CacheItem(size_t charge) : charge_(charge) {}
  virtual ~CacheItem() = default;

 private:
  friend class Cache;

  const size_t charge_;
  mutable std::atomic<bool> referenced_ = false;
  // The rest is guarded by the lock of the item's shard.
  std::atomic<CacheItem*>* slot_ = nullptr;
  CacheItem* older_ = nullptr;
  CacheItem* newer_ = nullptr;
};

// The place of one item. Its owner calls `Cache::erase` before destroying it.
template <typename Item>
class CacheSlot {
  friend class Cache;
  std::atomic<CacheItem*> item_ = nullptr;
};

// Keeps the item it was last used for from being freed by eviction. One thread at a time.
class Pin {
 public:
  Pin() = default;
  Pin(Pin&& other) noexcept : named_(std::exchange(other.named_, nullptr)) {}
  Pin& operator=(Pin&& other) noexcept {
    std::swap(named_, other.named_);
    return *this;
  }
  ~Pin() {
    if (named_ != nullptr) give_back(named_);
  }

  void release() {
    if (named_ != nullptr) named_->store(nullptr, std::memory_order_release);
  }

 private:
  friend class Cache;
  using Name = std::atomic<const CacheItem*>;

  void hold(const CacheItem* item) {
    if (named_ == nullptr) named_ = take();
    named_->store(item);
  }

  static Name* take();
  static void give_back(Name* name);

  Name* named_ = nullptr;
};

// May be used from any thread.
class Cache {
 public:
  // Each shard holds its share of the capacity, and its newest item however large.
  Cache(uint64_t capacity, size_t shards);
  ~Cache();  // after all its slots were erased

  // The slot's item, pinned; null if there is none.
  template <typename Item>
  static const Item* find(const CacheSlot<Item>& slot, Pin& pin) {
    for (const CacheItem* item = slot.item_.load(); item != nullptr;) {
      pin.hold(item);
      // If the slot still holds the item, a later eviction will see the pin.
      const CacheItem* const confirmed = slot.item_.load();
      if (confirmed == item) [[likely]] {
        if (!item->referenced_.load(std::memory_order_relaxed)) {
          item->referenced_.store(true, std::memory_order_relaxed);
        }
        return static_cast<const Item*>(item);
      }
      item = confirmed;
    }
    return nullptr;
  }

  // The address of the slot's item, or null. As it is not pinned, only prefetch it.
  template <typename Item>
  static const void* address(const CacheSlot<Item>& slot) {
    return slot.item_.load(std::memory_order_relaxed);
  }

  // Fills the slot, unless another thread was faster, and returns its item, pinned.
  template <typename Item>
  const Item* insert(CacheSlot<Item>& slot, std::unique_ptr<Item> item, Pin& pin) {
    return static_cast<const Item*>(insert(slot.item_, std::move(item), pin));
  }

  // Frees the slot's item at once, pinned or not. Nobody may use the slot or the item any more.
  template <typename Item>
  void erase(CacheSlot<Item>& slot) {
    if (slot.item_.load() != nullptr) erase(slot.item_);
  }

  // Evicts every item.
  void clear();

  // Frees the evicted items that are no longer pinned, which otherwise happens in batches.
  void collect();

 private:
  class Shard;

  const CacheItem* insert(std::atomic<CacheItem*>& slot, std::unique_ptr<CacheItem> item, Pin& pin);
  void erase(std::atomic<CacheItem*>& slot);
  Shard& shard_of(const std::atomic<CacheItem*>& slot);

  std::vector<std::unique_ptr<Shard>> shards_;
};

}  // namespace kelbrant::rivize
