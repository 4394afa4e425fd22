// Binds the elements that a pattern finds to its names. A new name takes any element; a name that
// is in scope already admits only the element that it holds.

#pragma once

#include <optional>
#include <string_view>

#include <fmt/core.h>

#include "exec/error.h"
#include "exec/row.h"

namespace kelbrant::exec {

class Binding {
 public:
  // Without a name, any element is admitted, and not stored.
  Binding(std::optional<std::string_view> name, bool is_bound, Slots& slots)
      : name_(name.value_or("")), is_bound_(is_bound) {
    if (name) slot_ = is_bound ? slots.find(*name) : std::optional(slots.bind(*name));
  }

  // Whether the name may stand for the node, or edge, with this uuid.
  Result<bool> admits_node(const Row& row, const Uuid16& uuid) const {
    if (!is_bound_) return true;
    const NodeRef node = TRY(bound_node(row));
    return node && node->uuid == uuid;
  }
  bool admits_edge(const Row& row, const Uuid16& uuid) const {
    if (!is_bound_) return true;
    const EdgeRef* edge = slot_ ? row[*slot_].edge() : nullptr;
    return edge && (*edge)->uuid == uuid;
  }
  // For a variable-length hop, whose name stands for a list.
  bool is_bound() const { return is_bound_; }
  const RuntimeValue* value(const Row& row) const { return slot_ ? &row[*slot_] : nullptr; }

  // The node that a name in scope stands for; null if there is none.
  Result<NodeRef> bound_node(const Row& row) const {
    const RuntimeValue* value = this->value(row);
    if (!value || value->is_null() || value->kind() == RuntimeValue::Kind::kUnbound) return nullptr;
    if (value->node()) return *value->node();
    return fail(
        type_error(fmt::format("expected node bound to '{}', got {}", name_, value->debug_text())));
  }

  // Stores what was admitted under a new name. A name in scope keeps its value.
  void bind(Row& row, RuntimeValue value) const {
    if (slot_ && !is_bound_) row[*slot_] = std::move(value);
  }
  bool is_new() const { return slot_ && !is_bound_; }

 private:
  std::string_view name_;
  bool is_bound_;
  std::optional<Slot> slot_;
};

}  // namespace kelbrant::exec
