#include "logs/event_pages.h"

#include <algorithm>
#include <utility>

#include "wire/codec.h"

namespace kelbrant::logs {

LogCursor LogCursor::parse(ByteView bytes) {
  const auto take = [&bytes] {
    const auto number = load_be<uint64_t>(bytes.data());
    bytes.remove_prefix(sizeof(number));
    return number;
  };
  constexpr size_t kLastSize = 24, kPositionSize = 16;
  LogCursor cursor;
  if (bytes.size() >= kLastSize && bytes.size() % kPositionSize == kLastSize % kPositionSize) {
    auto& last = cursor.last.emplace();
    last.ts_us = static_cast<int64_t>(take());
    last.node_id = take();
    last.seq = take();
  }
  while (bytes.size() >= kPositionSize) {
    const uint64_t node = take();
    cursor.positions.emplace(node, take());
  }
  return cursor;
}

Bytes LogCursor::encode() const {
  Bytes bytes;
  if (last) {
    for (const uint64_t number : {static_cast<uint64_t>(last->ts_us), last->node_id, last->seq}) {
      append_be(bytes, number);
    }
  }
  for (const auto& [node, position] : positions) {
    append_be(bytes, node);
    append_be(bytes, position);
  }
  return bytes;
}

rivize::Result<NodePage> read_page(const storage::LogStore& store, uint64_t node_id,
                                   const EventFilter& filter, std::optional<uint64_t> before,
                                   size_t limit) {
  constexpr size_t kRecordsPerRead = 256;
  NodePage page{.node_id = node_id};
  for (;;) {
    const std::vector<storage::LogRecord> records = TRY(store.scan_desc(before, kRecordsPerRead));
    if (records.empty()) return page;
    for (const storage::LogRecord& record : records) {
      auto event = wire::decode<pb::DebugEvent>(record.event);
      if (!event || !filter.matches(*event)) continue;
      page.events.push_back(std::move(*event));
      if (page.events.size() < limit) continue;
      page.next = record.seq;
      return page;
    }
    before = records.back().seq;
  }
}

MergedPage merge_pages(LogCursor from, std::vector<NodePage> pages, size_t limit) {
  for (NodePage& page : pages) {
    if (!from.last || from.positions.contains(page.node_id)) continue;
    std::erase_if(page.events,
                  [&](const pb::DebugEvent& event) { return EventOrder::of(event) > *from.last; });
  }

  MergedPage merged;
  std::vector<size_t> taken(pages.size());
  while (merged.events.size() < limit) {
    std::optional<size_t> newest;
    std::optional<EventOrder> order;
    for (size_t i = 0; i < pages.size(); ++i) {
      if (taken[i] == pages[i].events.size()) continue;
      const EventOrder head = EventOrder::of(pages[i].events[taken[i]]);
      if (order && head <= *order) continue;
      newest = i;
      order = head;
    }
    if (!newest) break;
    merged.events.push_back(std::move(pages[*newest].events[taken[*newest]++]));
    from.last = order;
  }

  for (size_t i = 0; i < pages.size(); ++i) {
    const std::vector<pb::DebugEvent>& events = pages[i].events;
    from.positions[pages[i].node_id] =
        taken[i] < events.size() ? events[taken[i]].seq + 1 : pages[i].next;
  }
  const bool is_done =
      merged.events.empty() &&
      std::ranges::all_of(from.positions, [](const auto& entry) { return entry.second == 0; });
  if (!is_done) merged.next_cursor = from.encode();
  return merged;
}

}  // namespace kelbrant::logs
