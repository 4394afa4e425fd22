// The documents that a search may still find, with their scores so far.

#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "index/text/posting_list.h"

namespace kelbrant::index {

struct Candidate {
  Place place;
  float score = 0;
  uint32_t word = 0;  // the last one that it has matched
};

class Candidates {
 public:
  size_t size() const { return all_.size(); }
  auto begin() { return all_.begin(); }
  auto end() { return all_.end(); }

  // Null if the document is not a candidate.
  Candidate* find(uint32_t document) {
    if (all_.empty()) return nullptr;
    const uint32_t slot = slots_[slot_of(document)];
    return slot == kEmpty ? nullptr : &all_[slot];
  }

  // The document must not be a candidate yet.
  void add(const Candidate& candidate) {
    if (all_.size() >= slots_.size() / 2) rebuild(slots_.empty() ? 64 : slots_.size() * 4);
    slots_[slot_of(candidate.place.document)] = all_.size();
    all_.push_back(candidate);
  }

  template <typename Condition>
  void drop_if(Condition condition) {
    if (std::erase_if(all_, condition) > 0) rebuild(slots_.size());
  }

 private:
  static constexpr uint32_t kEmpty = 0xffff'ffff;

  // Where the document's place in `all_` is, or would be put.
  size_t slot_of(uint32_t document) const {
    const size_t mask = slots_.size() - 1;
    // A tenant's documents may be equally spaced, and would stay so after a single multiplication.
    uint64_t mixed = document * 0x9e37'79b9'7f4a'7c15;
    mixed = (mixed ^ mixed >> 32) * 0xd6e8'feb8'6659'fd93;
    size_t slot = mixed >> 32 & mask;
    while (slots_[slot] != kEmpty && all_[slots_[slot]].place.document != document) {
      slot = (slot + 1) & mask;
    }
    return slot;
  }

  void rebuild(size_t slots) {
    slots_.assign(slots, kEmpty);
    for (size_t i = 0; i < all_.size(); ++i) slots_[slot_of(all_[i].place.document)] = i;
  }

  std::vector<Candidate> all_;
  std::vector<uint32_t> slots_;  // a hash table of places in `all_`
};

}  // namespace kelbrant::index
