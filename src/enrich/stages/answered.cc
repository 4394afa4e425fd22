#include "enrich/stages/answered.h"

#include <utility>

#include "base/clock.h"
#include "enrich/stages/turn.h"
#include "graph/episode.h"
#include "graph/identity.h"
#include "storage/key.h"

namespace kelbrant::enrich {

std::optional<std::string> Answered::find(const pb::EnrichCheckpoint& turn,
                                          std::string_view question) {
  std::optional<Answer> known;
  {
    const MutexLock lock(mutex_);
    if (const Answer* const answer = answers_.find(key(turn, question))) known = *answer;
  }
  if (!known) return std::nullopt;
  const auto message = read_turn(engine_.store(), engine_.shard(), turn);
  const bool is_since = message && known->at_us >= graph::ingest_time_us(*message);
  return is_since ? std::optional(std::move(known->text)) : std::nullopt;
}

void Answered::add(const pb::EnrichCheckpoint& turn, std::string_view question,
                   std::string answer) {
  constexpr size_t kMaxBytes = 16 << 10;  // more is rare, and would take all the memory
  if (answer.size() > kMaxBytes) return;
  const MutexLock lock(mutex_);
  answers_.put(key(turn, question), {std::move(answer), Clock::system().now_us()});
}

graph::Uuid16 Answered::key(const pb::EnrichCheckpoint& turn, std::string_view question) const {
  using storage::Key;
  return graph::identity::uuid_of_parts(
      "kelbrant.enrich.answered",
      {turn.group_id, Key::of(turn.replay_generation), Key::of(roles_.version()), question});
}

}  // namespace kelbrant::enrich
