// The rows that flow through a statement. Names are resolved while its operators are built: each
// gets a slot, and a row holds only the values, by slot.
//
// A clause that gives a name a new meaning (`WITH n.name AS n`) gives it a new slot. So every slot
// has one writer, and a whole pipeline can work in one row: an operator that takes the next
// neighbour overwrites the last one and leaves everything else as it is.

#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "exec/value.h"

namespace kelbrant::exec {

using Slot = uint32_t;

// The values by slot. Its size is the statement's `Slots::count()` after all operators are built.
using Row = std::vector<RuntimeValue>;

// The values in some of the slots.
inline Row cells_of(const Row& row, const std::vector<Slot>& slots) {
  Row cells;
  cells.reserve(slots.size());
  for (const Slot slot : slots) cells.push_back(row[slot]);
  return cells;
}

// Roughly the memory of the row, without what it shares with the row before it: rows of one query
// often share the values of the outer clauses.
inline uint64_t memory_of(const Row& row, const Row* before = nullptr) {
  uint64_t bytes = sizeof(Row);
  for (size_t i = 0; i < row.size(); ++i) {
    const bool is_shared = before && row[i].shares_content_with((*before)[i]);
    bytes += is_shared ? sizeof(RuntimeValue) : row[i].memory();
  }
  return bytes;
}

class Slots {
 public:
  // The slot of the name in the clause that is being built; nothing if the name is not in scope.
  std::optional<Slot> find(std::string_view name) const {
    const auto found = names_.find(name);
    return found == names_.end() ? std::nullopt : std::optional(found->second.slot);
  }

  // Those of all names that a script can write, in the order in which the names came up.
  std::vector<Slot> all() const {
    std::vector<Meaning> meanings;
    for (const auto& [name, meaning] : names_) {
      if (!name.starts_with('`')) meanings.push_back(meaning);
    }
    std::ranges::sort(meanings, {}, &Meaning::first);
    std::vector<Slot> slots;
    for (const Meaning& meaning : meanings) slots.push_back(meaning.slot);
    return slots;
  }

  // A new slot, which the name stands for from now on. The name's text outlives this object.
  Slot bind(std::string_view name) {
    const Slot slot = add();
    restore(name, slot);
    return slot;
  }

  // A slot that no expression can name.
  Slot add() { return count_++; }

  // From now on the name stands for `slot` again, or for nothing.
  void restore(std::string_view name, std::optional<Slot> slot) {
    if (slot) {
      names_.try_emplace(name, Meaning{.first = *slot}).first->second.slot = *slot;
    } else {
      names_.erase(name);
    }
  }

  // After an aggregation, only the names that it binds itself are in scope.
  void forget_names() { names_.clear(); }

  uint32_t count() const { return count_; }
  Row new_row() const { return Row(count_); }

 private:
  struct Meaning {
    Slot first;  // that the name stood for
    Slot slot = 0;
  };

  std::unordered_map<std::string_view, Meaning> names_;
  uint32_t count_ = 0;
};

}  // namespace kelbrant::exec
