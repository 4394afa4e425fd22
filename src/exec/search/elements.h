// The few fields of nodes and edges that searches test, and the edges of each node, kept in memory.
// A search reads hundreds of elements, and a walk through the graph thousands; their records, with
// all their texts, would be decoded again each time.
//
// The cache follows the shard's feed, so a search sees every write that was answered before it
// began. When it is full, it evicts what was not used lately.

#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <unordered_map>
#include <vector>

#include "base/threads/mutex.h"
#include "graph/acl.h"
#include "graph/apply/feed.h"
#include "storage/ids.h"
#include "wire/pb/records.h"

namespace kelbrant::exec::search {

using storage::Uuid16;

struct NodeFields {
  explicit NodeFields(const pb::NodeRecord& record);

  graph::RecordAccess access;
  int64_t created_at_us = 0;
  std::optional<int64_t> valid_at_us;  // when an episode happened
  pb::SourceClass source_class{};
  bool is_episode = false;
  // False for speculative nodes, and for duplicates that another node has superseded.
  bool is_answer = false;
};

struct EdgeFields {
  explicit EdgeFields(const pb::EdgeRecord& record);

  graph::RecordAccess access;
  int64_t t_created_us = 0;
  std::optional<int64_t> t_expired_us;
  std::optional<int64_t> t_valid_us;
  std::optional<int64_t> t_invalid_us;
  uint32_t etype = 0;
  pb::SourceClass source_class{};
  float hebbian_weight = 0;  // never negative
  bool has_conflict = false;
  // False for what dreams have condensed from turns: no later turn ends it.
  bool is_answer = false;
};

// An edge as seen from one of its nodes.
struct Link {
  Uuid16 other;
  Uuid16 edge;
  bool is_outgoing = false;
  EdgeFields fields;
};
using Links = std::vector<Link>;

class ElementCache final : public graph::FeedFollower {
 public:
  static std::shared_ptr<ElementCache> follow(graph::Feed& feed, size_t bytes);

  // A version of the shard's state. Take it before the transaction that reads an element begins,
  // and give it to `put`, which refuses elements that have changed since.
  uint64_t moment() const { return moment_.load(std::memory_order_acquire); }

  // Nothing, or null, if it is not cached.
  std::optional<NodeFields> node(const Uuid16& uuid) { return nodes_.find(uuid); }
  std::optional<EdgeFields> edge(const Uuid16& uuid) { return edges_.find(uuid); }
  std::shared_ptr<const Links> links(const Uuid16& node) {
    return links_.find(node).value_or(nullptr);
  }

  void put(const Uuid16& uuid, const NodeFields& node, uint64_t moment);
  void put(const Uuid16& uuid, const EdgeFields& edge, uint64_t moment);
  void put(const Uuid16& node, std::shared_ptr<const Links> links, uint64_t moment);

  void on_commit(uint64_t applied_index, std::span<const graph::RowChange> changes) override;
  void on_replaced() override;

 private:
  // Split into parts with a lock and a share of the memory each. Many parts keep threads from
  // waiting for each other; few have room for large values.
  template <typename T, size_t kParts>
  class Table {
   public:
    explicit Table(size_t bytes) : half_of_part_(bytes / kParts / 2) {}

    std::optional<T> find(const Uuid16& uuid);
    void put(const Uuid16& uuid, T value, size_t bytes, uint64_t moment);
    void drop(const Uuid16& uuid, uint64_t moment);
    void drop_all(uint64_t moment);

   private:
    struct Entry {
      T value;
      size_t bytes;
    };
    using Map = std::unordered_map<Uuid16, Entry>;
    struct Part {
      Mutex mutex;
      // An approximate LRU: a used entry moves to `young`. When that has filled its half, it takes
      // the place of `old`, which is dropped.
      Map young GUARDED_BY(mutex);
      Map old GUARDED_BY(mutex);
      size_t young_bytes GUARDED_BY(mutex) = 0;
      // The moments of the last changes, by hash: a change keeps few other elements out.
      std::array<uint64_t, 8192 / kParts> last_changes GUARDED_BY(mutex){};
    };
    // Returns what is forgotten, which is best freed without the lock.
    Map make_room(Part& part, size_t bytes) REQUIRES(part.mutex);
    Part& part_of(const Uuid16& uuid) { return parts_[std::hash<Uuid16>()(uuid) % kParts]; }
    static uint64_t& last_change(Part& part, const Uuid16& uuid) REQUIRES(part.mutex) {
      return part.last_changes[std::hash<Uuid16>()(uuid) / kParts % part.last_changes.size()];
    }

    const size_t half_of_part_;
    std::array<Part, kParts> parts_;
  };

  explicit ElementCache(size_t bytes) : nodes_(bytes / 4), edges_(bytes / 4), links_(bytes / 2) {}

  std::atomic<uint64_t> moment_ = 0;
  Table<NodeFields, 128> nodes_;
  Table<EdgeFields, 128> edges_;
  Table<std::shared_ptr<const Links>, 32> links_;
};

}  // namespace kelbrant::exec::search
