#include "rivize/memtable/skip_list.h"

#include <algorithm>
#include <bit>
#include <memory>
#include <new>

namespace kelbrant::rivize {

SkipList::SkipList(Comparator comparator)
    : comparator_(comparator), head_(new_node({}, nullptr, kMaxHeight)) {
  last_insert_.fill(head_);
}

KeyNode* SkipList::insert(ByteView key, const Version* version) {
  if (!follows_last_insert(key)) search(key, last_insert_);
  const int height = random_height();
  KeyNode* const node = new_node(key, version, height);
  // From the bottom up: a search that meets the node on some level goes on from it on those below.
  for (int level = 0; level < height; ++level) {
    KeyNode*& before = last_insert_[level];
    node->link(level).store(before->next(level), std::memory_order_relaxed);
    before->link(level).store(node, std::memory_order_release);
    before = node;
  }
  if (height > height_.load(std::memory_order_relaxed)) {
    height_.store(height, std::memory_order_relaxed);
  }
  return node;
}

// Keys that arrive in order, as those of a log or of one entity's rows do, need no search.
bool SkipList::follows_last_insert(ByteView key) const {
  const KeyNode* const before = last_insert_[0];
  if (before != head_ && !comparator_.less(before->key(), key)) return false;
  const KeyNode* const after = before->next();
  return after == nullptr || comparator_.less(key, after->key());
}

const KeyNode* SkipList::last() const {
  const KeyNode* node = head_;
  for (int level = height_.load(std::memory_order_relaxed) - 1; level >= 0; --level) {
    while (const KeyNode* next = node->next(level)) node = next;
  }
  return node == head_ ? nullptr : node;
}

const KeyNode* SkipList::first_from(ByteView key) const {
  Path path;
  return search(key, path);
}

const KeyNode* SkipList::last_before(ByteView key) const {
  Path path;
  search(key, path);
  return path[0] == head_ ? nullptr : path[0];
}

KeyNode* SkipList::search(ByteView key, Path& path) const {
  KeyNode* node = head_;
  KeyNode* limit = nullptr;  // known not to be before the key
  for (int level = height_.load(std::memory_order_relaxed) - 1; level >= 0; --level) {
    while (true) {
      KeyNode* const next = node->next(level);
      // Where the search goes if `next` is too far; the two cache misses then overlap.
      if (level > 0) __builtin_prefetch(node->next(level - 1));
      if (next == limit || !comparator_.less(next->key(), key)) {
        limit = next;
        break;
      }
      node = next;
    }
    path[level] = node;
  }
  return limit;
}

KeyNode* SkipList::new_node(ByteView key, const Version* version, int height) {
  const size_t links_size = height * sizeof(KeyNode::Link);
  char* const start = arena_.allocate(links_size + sizeof(KeyNode) + key.size());
  std::uninitialized_value_construct_n(reinterpret_cast<KeyNode::Link*>(start), height);
  key.copy(start + links_size + sizeof(KeyNode), key.size());
  return new (start + links_size) KeyNode(key.size(), version);
}

// Each level has a quarter of the nodes of the one below.
int SkipList::random_height() {
  return std::min(1 + std::countr_zero(random_.next()) / 2, kMaxHeight);
}

}  // namespace kelbrant::rivize
