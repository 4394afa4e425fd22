// The keys of a memtable in order. Each key is there once, inline in its node, and nothing is ever
// removed. One thread at a time inserts; any number search and walk meanwhile, without a lock.

#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>

#include "base/bytes.h"
#include "base/random.h"
#include "rivize/comparator.h"
#include "rivize/memtable/arena.h"

namespace kelbrant::rivize {

struct Version;

// In memory a node is preceded by its links, the highest first, and followed by its key.
class KeyNode {
 public:
  ByteView key() const { return {reinterpret_cast<const char*>(this + 1), key_size_}; }

  const Version* newest() const { return newest_.load(std::memory_order_acquire); }
  void set_newest(const Version* version) { newest_.store(version, std::memory_order_release); }

  // Null after the last.
  KeyNode* next(int level = 0) const { return link(level).load(std::memory_order_acquire); }

 private:
  friend class SkipList;
  using Link = std::atomic<KeyNode*>;

  KeyNode(size_t key_size, const Version* version) : newest_(version), key_size_(key_size) {}
  Link& link(int level) const {
    return reinterpret_cast<Link*>(const_cast<KeyNode*>(this))[-1 - level];
  }

  std::atomic<const Version*> newest_;
  const size_t key_size_;
};

class SkipList {
 public:
  explicit SkipList(Comparator comparator);

  // The key is not in the list yet.
  KeyNode* insert(ByteView key, const Version* version);

  // These return null if there is no such node.
  const KeyNode* first() const { return head_->next(); }
  const KeyNode* last() const;
  const KeyNode* first_from(ByteView key) const;
  const KeyNode* last_before(ByteView key) const;

 private:
  static constexpr int kMaxHeight = 12;
  using Path = std::array<KeyNode*, kMaxHeight>;

  KeyNode* new_node(ByteView key, const Version* version, int height);
  int random_height();
  bool follows_last_insert(ByteView key) const;

  // Fills `path` with each level's last node before the key, and returns the first one from it on.
  KeyNode* search(ByteView key, Path& path) const;

  const Comparator comparator_;
  Arena arena_;
  KeyNode* const head_;
  std::atomic<int> height_ = 1;

  Random random_{0};
  Path last_insert_;  // the path to just behind the node inserted last
};

}  // namespace kelbrant::rivize
