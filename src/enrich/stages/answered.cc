#include "enrich/stages/answered.h"

#include <utility>

#include "graph/identity.h"
#include "storage/key.h"

namespace kelbrant::enrich {

std::optional<std::string> Answered::find(const pb::EnrichCheckpoint& turn,
                                          std::string_view question) {
  const MutexLock lock(mutex_);
  const std::string* const answer = answers_.find(key(turn, question));
  return answer ? std::optional(*answer) : std::nullopt;
}

void Answered::add(const pb::EnrichCheckpoint& turn, std::string_view question,
                   std::string answer) {
  constexpr size_t kMaxBytes = 16 << 10;  // more is rare, and would take all the memory
  if (answer.size() > kMaxBytes) return;
  const MutexLock lock(mutex_);
  answers_.put(key(turn, question), std::move(answer));
}

graph::Uuid16 Answered::key(const pb::EnrichCheckpoint& turn, std::string_view question) const {
  using storage::Key;
  return graph::identity::uuid_of_parts(
      "kelbrant.enrich.answered",
      {turn.group_id, Key::of(turn.replay_generation), Key::of(roles_.version()),
       Key::of(engine_.status().term()), Key::of(engine_.ended_wipes()), question});
}

}  // namespace kelbrant::enrich
