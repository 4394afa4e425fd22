#include "rivize/engine/record_set.h"

#include <algorithm>

#include "rivize/engine/spares.h"

namespace kelbrant::rivize {

bool RecordSet::put(const FamilyRecord& added) {
  if (2 * records_.size() >= slots_.size()) grow();
  uint32_t& number = slots_[slot_of(*added.family, added.key())];
  const bool is_new = number == kFree;
  if (is_new) {
    records_.push_back(added);
    number = records_.size();
  }
  RecordRef& record = records_[number - 1].record = added.record;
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
    if (slots_[at] == kFree) return at;
    const FamilyRecord& held = records_[slots_[at] - 1];
    if (held.hash == key.hash && held.family == &family &&
        family.comparator().equal(held.record.key, key.key)) {
      return at;
    }
  }
}

void RecordSet::grow() {
  constexpr size_t kFirstSize = 16;
  slots_.assign(std::max(kFirstSize, 4 * slots_.size()), kFree);
  for (size_t index = 0; index < records_.size(); ++index) {
    slots_[slot_of(*records_[index].family, records_[index].key())] = index + 1;
  }
}

}  // namespace kelbrant::rivize
