#include "rivize/memtable/skip_list.h"

#include <algorithm>
#include <bit>
#include <memory>
#include <new>
#include <utility>

namespace kelbrant::rivize {

SkipList::SkipList(Comparator comparator)
    : comparator_(comparator), head_(new_node({}, nullptr, kMaxHeight)) {
  last_insert_.fill(head_);
}

KeyNode* SkipList::insert(ByteView key, const Version* version, const Path* path) {
  if (!follows_last_insert(key)) last_insert_ = path != nullptr ? *path : path_to(key);
  const int height = random_height();
  KeyNode* const node = new_node(key, version, height);
  // From the bottom up: a concurrent search that meets the node goes on from it on lower levels.
  for (int level = 0; level < height; ++level) {
    KeyNode* before = std::exchange(last_insert_[level], node);
    KeyNode* after = before->next(level);
    while (after != nullptr && comparator_.less(after->key(), key)) {
      before = std::exchange(after, after->next(level));
    }
    node->link(level).store(after, std::memory_order_relaxed);
    before->link(level).store(node, std::memory_order_release);
  }
  if (height > height_.load(std::memory_order_relaxed)) {
    height_.store(height, std::memory_order_relaxed);
  }
  return node;
}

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

const KeyNode* SkipList::last_before(ByteView key) const {
  const KeyNode* const node = path_to(key)[0];
  return node == head_ ? nullptr : node;
}

SkipList::Search SkipList::search(ByteView key) const {
  Search search;
  search.start(*this, key);
  while (search.step()) {
  }
  return search;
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
