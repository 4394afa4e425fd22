#include "rivize/engine/record_set.h"

#include <algorithm>

#include "rivize/engine/spares.h"

namespace kelbrant::rivize {

bool RecordSet::put(const FamilyRecord& added) {
  if (2 * records_.size() >= slots_.size()) grow();
  Slot& slot = slots_[slot_of(*added.family, added.key())];
  const bool is_new = slot.number == kFree;
  if (is_new) {
    records_.push_back(added);
    slot = {static_cast<uint32_t>(records_.size()), tag_of(added.hash)};
  }
  RecordRef& record = records_[slot.number - 1].record = added.record;
  record.key = bytes_.copy(record.key);
  record.value = bytes_.copy(record.value);
  return is_new;
}

void RecordSet::clear() {
  if (records_.empty()) return;
  bytes_.reset();
  clear_for_reuse(records_);
  clear_for_reuse(slots_);
}

size_t RecordSet::slot_of(const ColumnFamily& family, const LookupKey& key) const {
  const size_t mask = slots_.size() - 1;
  for (size_t at = (key.hash ^ family.id) & mask;; at = (at + 1) & mask) {
    const Slot& slot = slots_[at];
    if (slot.number == kFree) return at;
    if (slot.tag != tag_of(key.hash)) continue;
    const FamilyRecord& held = records_[slot.number - 1];
    if (held.hash == key.hash && held.family == &family &&
        family.comparator().equal(held.record.key, key.key)) {
      return at;
    }
  }
}

void RecordSet::grow() {
  constexpr size_t kFirstSize = 16;
  slots_.assign(std::max(kFirstSize, 2 * slots_.size()), Slot());
  const size_t mask = slots_.size() - 1;
  for (const FamilyRecord& record : records_) {
    size_t at = (record.hash ^ record.family->id) & mask;
    while (slots_[at].number != kFree) at = (at + 1) & mask;
    slots_[at] = {static_cast<uint32_t>(&record - records_.data() + 1), tag_of(record.hash)};
  }
}

}  // namespace kelbrant::rivize
