// Debug events in pages, newest first. A cluster's page is merged from one page of each node, and
// its cursor holds all that the next page needs.

#pragma once

#include <compare>
#include <cstddef>
#include <cstdint>
#include <map>
#include <optional>
#include <vector>

#include "base/bytes.h"
#include "logs/event_filter.h"
#include "rivize/error.h"
#include "storage/logs/log_store.h"
#include "wire/pb/debug_log.h"

namespace kelbrant::logs {

// The order of the events of all nodes.
struct EventOrder {
  static EventOrder of(const pb::DebugEvent& event) {
    return {event.ts_us, event.node_id, event.seq};
  }

  int64_t ts_us = 0;
  uint64_t node_id = 0;
  uint64_t seq = 0;

  auto operator<=>(const EventOrder&) const = default;
};

struct LogCursor {
  // Never fails: bytes that are no cursor begin at the newest event.
  static LogCursor parse(ByteView bytes);
  Bytes encode() const;

  // The last event that was listed. A node that joins the listing later begins behind it.
  std::optional<EventOrder> last;

  // By node: its next events have lower numbers than this; 0 if there are none left.
  std::map<uint64_t, uint64_t> positions;
};

struct NodePage {
  uint64_t node_id = 0;
  std::vector<pb::DebugEvent> events;
  uint64_t next = 0;  // its position in the cursor
};

// The newest events of this node that match and have a lower number than `before`. It scans until
// the page is full or the log ends.
rivize::Result<NodePage> read_page(const storage::LogStore& store, uint64_t node_id,
                                   const EventFilter& filter, std::optional<uint64_t> before,
                                   size_t limit);

struct MergedPage {
  std::vector<pb::DebugEvent> events;
  Bytes next_cursor;  // empty if there is nothing left
};

// Each node's page begins where the cursor says. A node without a page keeps its place.
MergedPage merge_pages(LogCursor from, std::vector<NodePage> pages, size_t limit);

}  // namespace kelbrant::logs
