// What the operations share: reading the records of a group, and marking those that they write.
//
// A group may have any number of records, so no step holds something about each. An operation that
// judges them one by one reads a piece of the group in a step. One that looks for those which have
// something in common reads them all, and keeps the `Lowest`.

#pragma once

#include <algorithm>
#include <cstddef>
#include <initializer_list>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/function_ref.h"
#include "dream/stage.h"
#include "graph/attributes.h"
#include "graph/types.h"
#include "storage/keys.h"
#include "storage/scan.h"

namespace kelbrant::dream {

using graph::Attributes;
using graph::is_true;
using graph::text_at;
using graph::Uuid16;

// The group's own nodes and edges, in the order of their uuids. `operation` is named in errors.
Result<> each_node(const DreamStep& step, std::string_view operation,
                   FunctionRef<Result<>(const Uuid16& uuid, const pb::NodeRecord& node)> visit,
                   uint16_t label = storage::keys::kAnyLabel);
Result<> each_edge(const DreamStep& step, std::string_view operation,
                   FunctionRef<Result<>(const Uuid16& uuid, const pb::EdgeRecord& edge)> visit);

// Only the next piece of them, from where the step's checkpoint says: until a visitor stops it, or
// it would take long to read. Returns the checkpoint for the next step, or nothing at the end.
Result<std::optional<Bytes>> each_of_piece(
    const DreamStep& step, std::string_view operation,
    FunctionRef<Result<storage::Walk>(const Uuid16& uuid, const pb::NodeRecord& node)> visit_node,
    FunctionRef<Result<storage::Walk>(const Uuid16& uuid, const pb::EdgeRecord& edge)> visit_edge);

// Of all that is added, keeps the items with the lowest keys behind the step's checkpoint. Those
// that have something in common share a `key`, and the order of items begins with it.
template <typename Item>
class Lowest {
 public:
  explicit Lowest(const DreamStep& step, size_t most = 250'000) : most_(most) {
    if (step.checkpoint) after_ = Uuid16::from_bytes(*step.checkpoint);
  }

  void add(const Item& item) {
    if (after_ && item.key <= *after_) return;
    items_.push_back(item);
    if (items_.size() == 2 * most_) cut();
  }

  // In order. If there are more, `next` becomes the checkpoint for the step that takes them.
  std::vector<Item> take(std::optional<Bytes>& next) {
    if (items_.size() > most_) cut();
    std::ranges::sort(items_);
    if (!is_cut_) return std::move(items_);
    // Some of those with the last key may be missing, so they are left to the next step.
    const auto last = std::ranges::lower_bound(items_, items_.back().key, {}, &Item::key);
    if (last != items_.begin()) items_.erase(last, items_.end());
    next = items_.back().key.to_bytes();
    return std::move(items_);
  }

 private:
  void cut() {
    std::ranges::nth_element(items_, items_.begin() + most_);
    items_.resize(most_);
    is_cut_ = true;
  }

  const size_t most_;
  std::optional<Uuid16> after_;
  std::vector<Item> items_;
  bool is_cut_ = false;
};

// Those at the beginning that share a key.
template <typename Item>
std::span<const Item> alike(std::span<const Item> items) {
  return items.first(std::ranges::upper_bound(items, items[0].key, {}, &Item::key) - items.begin());
}

// The name and the summary of a node.
std::string text_of(const pb::NodeRecord& node);

pb::PValue text_list(const std::set<std::string>& texts);

// For "decay", sets "decay_origin_actor_id" to "dream:decay".
void set_actor(Attributes& attributes, std::string_view operation);
void set_synthetic(Attributes& attributes, std::string_view name = graph::kOriginClass);

// The uuid of a record that follows from others. The same parts give the same uuid.
Uuid16 derived_uuid(std::initializer_list<ByteView> parts);

// Separates the texts that are hashed, so that different ones never look the same.
inline constexpr std::string_view kZero("\0", 1);

// Adds the edge that says that `source` supersedes `target`, unless the graph has it already.
Result<> put_supersedes(exec::GraphChanges& graph, std::string_view operation, const Uuid16& uuid,
                        const Uuid16& source, const Uuid16& target);

}  // namespace kelbrant::dream
