#include "rivize/memtable/key_index.h"

#include <memory>
#include <new>

namespace kelbrant::rivize {

uint64_t hash_without_case(ByteView key) {
  Bytes folded(key);
  for (char& byte : folded) byte |= 0x20;
  return memory_hash(folded);
}

void KeyIndex::add(uint64_t hash, KeyNode* node) {
  const Slots* slots = slots_.load(std::memory_order_relaxed);
  ++count_;
  if (slots == nullptr || count_ > slots->mask / 4 * 3) slots = grow(slots);
  slots->place(tag_of(hash), node);
}

void KeyIndex::Slots::place(uint32_t tag, KeyNode* node) const {
  size_t at = tag & mask;
  while (tags[at].load(std::memory_order_relaxed) != kFree) at = (at + 1) & mask;
  nodes[at] = node;
  tags[at].store(tag, std::memory_order_release);
}

const KeyIndex::Slots* KeyIndex::grow(const Slots* full) {
  constexpr size_t kFirstSize = 16;
  const size_t old_size = full == nullptr ? 0 : full->mask + 1;
  const size_t size = full == nullptr ? kFirstSize : 2 * old_size;
  const Slots* const slots = new (arena_.allocate(sizeof(Slots))) Slots{
      .mask = size - 1,
      .tags = reinterpret_cast<std::atomic<uint32_t>*>(arena_.allocate(size * sizeof(uint32_t))),
      .nodes = reinterpret_cast<KeyNode**>(arena_.allocate(size * sizeof(KeyNode*)))};
  std::uninitialized_value_construct_n(slots->tags, size);
  for (size_t at = 0; at < old_size; ++at) {
    const uint32_t tag = full->tags[at].load(std::memory_order_relaxed);
    if (tag != kFree) slots->place(tag, full->nodes[at]);
  }
  slots_.store(slots, std::memory_order_release);
  return slots;
}

}  // namespace kelbrant::rivize
