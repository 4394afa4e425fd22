#include "rivize/engine/read_notes.h"

#include <algorithm>

#include "rivize/memtable/key_index.h"

namespace kelbrant::rivize {

using Kind = Bound::Kind;

void ReadNotes::add_range(const ColumnFamily& family, const Bound& lower, const Bound& upper,
                          uint64_t seq) {
  ranges_.push_back({family.slot, lower.kind, upper.kind, Bytes(lower.key), Bytes(upper.key)});
  since_ = std::min(since_, seq);
}

bool ReadNotes::Range::contains(Comparator comparator, ByteView key) const {
  if (lower_kind != Kind::kUnbounded) {
    const int order = comparator.compare(key, lower);
    if (order < 0 || (order == 0 && lower_kind == Kind::kExcluded)) return false;
  }
  if (upper_kind == Kind::kUnbounded) return true;
  const int order = comparator.compare(key, upper);
  return order < 0 || (order == 0 && upper_kind == Kind::kIncluded);
}

void ReadNotes::close() { std::ranges::sort(keys_); }

bool ReadNotes::still_hold(const View& view) const {
  for (size_t slot = 0; slot < view.size(); ++slot) {
    const auto keys =
        std::ranges::equal_range(keys_, slot, {}, &decltype(keys_)::value_type::first);
    if (keys.empty() && std::ranges::count(ranges_, slot, &Range::slot) == 0) continue;
    const FamilyView& family = view[slot];
    if (family.flushed_seq > since_) return false;
    const Comparator comparator = family.levels->comparator();
    bool is_changed = false;
    const auto visit = [&](ByteView key) {
      is_changed =
          is_changed ||
          std::ranges::binary_search(keys, std::pair(slot, hashed_key(comparator, key).hash)) ||
          std::ranges::any_of(ranges_, [&](const Range& range) {
            return range.slot == slot && range.contains(comparator, key);
          });
    };
    for (const auto& memtable : family.memtables) memtable->for_each_put(since_, kMaxSeq, visit);
    if (is_changed) return false;
  }
  return true;
}

}  // namespace kelbrant::rivize
