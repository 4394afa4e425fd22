// The keys of a memtable in order. Each key is there once, inline in its node, and nothing is ever
// removed. One thread at a time inserts; any number search and walk meanwhile, without a lock.

#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>

#include "base/bytes.h"
#include "base/random.h"
#include "rivize/common/comparator.h"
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
  static constexpr int kMaxHeight = 12;

 public:
  // For each level the last node before some key, not counting those inserted since.
  using Path = std::array<KeyNode*, kMaxHeight>;

  // A search in steps of one node. Each prefetches the next, so that several can be interleaved.
  class Search {
   public:
    void start(const SkipList& list, ByteView key);

    // False once it has arrived.
    bool step();

    const Path& path() const { return path_; }
    // The first node at or after the key, or null.
    const KeyNode* found() const { return limit_; }

   private:
    Comparator comparator_;
    ByteView key_;
    int level_;
    KeyNode* node_;   // before the key
    KeyNode* next_;   // the one after `node_` on this level
    KeyNode* limit_;  // known not to be before the key
    Path path_;
  };

  explicit SkipList(Comparator comparator);

  // The key must not be in the list yet. `path` is null or that of an earlier search for it.
  KeyNode* insert(ByteView key, const Version* version, const Path* path);

  Path path_to(ByteView key) const { return search(key).path(); }

  // Whether the key belongs right behind the last insert, and needs no search. For the writer.
  bool follows_last_insert(ByteView key) const;

  // These return null if there is no such node.
  const KeyNode* first() const { return head_->next(); }
  const KeyNode* last() const;
  const KeyNode* first_from(ByteView key) const { return search(key).found(); }
  const KeyNode* last_before(ByteView key) const;

  Arena& arena() { return arena_; }

 private:
  Search search(ByteView key) const;
  KeyNode* new_node(ByteView key, const Version* version, int height);
  int random_height();

  const Comparator comparator_;
  Arena arena_;
  KeyNode* const head_;
  std::atomic<int> height_ = 1;

  Random random_{0};
  Path last_insert_;  // leads to just behind the node inserted last
};

inline void SkipList::Search::start(const SkipList& list, ByteView key) {
  comparator_ = list.comparator_;
  key_ = key;
  level_ = list.height_.load(std::memory_order_relaxed) - 1;
  node_ = list.head_;
  next_ = node_->next(level_);
  limit_ = nullptr;
  path_.fill(node_);
}

inline bool SkipList::Search::step() {
  // Without a branch, which would be mispredicted half of the time.
  const bool onward = next_ != nullptr && comparator_.less(next_->key(), key_);
  KeyNode* const choices[] = {node_, next_, limit_};
  path_[level_] = node_ = choices[onward];
  limit_ = choices[1 + onward];
  level_ -= !onward;
  if (level_ < 0) return false;
  next_ = node_->next(level_);
  if (next_ != nullptr) {
    __builtin_prefetch(&next_->link(0));
    __builtin_prefetch(next_ + 2);  // the key's second word
  }
  return true;
}

}  // namespace kelbrant::rivize
