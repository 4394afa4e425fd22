#include "service/memory/working_memory_items.h"

#include <utility>

#include "base/clock.h"
#include "dream/working_memory.h"
#include "graph/episode.h"

namespace kelbrant::service {
namespace {

std::vector<pb::SessionBufferItem> items_of(std::vector<dream::WorkingTurn> turns) {
  std::vector<pb::SessionBufferItem> items;
  items.reserve(turns.size());
  for (auto& [seq, attention, message] : turns)
    items.push_back({seq, std::move(message), attention});
  return items;
}

}  // namespace

edge::Result<std::vector<pb::SessionBufferItem>> working_memory_items(
    edge::Call& call, const Coordinator& coordinator, std::string_view method,
    std::string_view group_id, std::string_view session_id, float min_attention) {
  const auto engine = TRY(route_group(call, coordinator, method, group_id, Access::kRead));
  const graph::Uuid16 session = graph::session_uuid_from_id(group_id, session_id);
  // Few sessions need more. Of the others the first look only tells the size: a call that waits for
  // room must hold nothing, or a thousand of them would take all memory.
  uint64_t room = 128 << 10;
  while (true) {
    uint64_t size = 0;
    {
      rivize::Txn txn = TRY(begin_read(*engine));
      const auto may_keep = [&](size_t bytes) {
        size += 2 * bytes;  // a turn is in the answer as a record, and encoded
        return size <= room;
      };
      auto turns = TRY(
          in_context("session_buffer scan",
                     dream::working_memory_view(engine->at(txn), session, Clock::system().now_us(),
                                                min_attention, may_keep)));
      if (size <= room) return items_of(std::move(turns));
    }
    TRY(call.keep(size - room));
    room = size;
  }
}

Bytes working_memory_id(const graph::Uuid16& session, uint64_t seq) {
  Bytes id(session.view().substr(0, 8));
  append_be(id, seq);
  return id;
}

}  // namespace kelbrant::service
