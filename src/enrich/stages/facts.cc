#include "enrich/stages/facts.h"

#include <algorithm>

#include <unicode/uchar.h>

#include "base/text/utf8.h"
#include "graph/identity.h"

namespace kelbrant::enrich {
namespace {

constexpr std::string_view kStatedAt = "stated_at";
constexpr int64_t kNever = std::numeric_limits<int64_t>::max();

// Of one fact. A record has a largest size, and who says it once more adds nothing by then.
constexpr size_t kMaxEpisodes = 4096;

bool has_real_end(const std::optional<int64_t>& end_us) {
  return end_us && *end_us != kFailClosedEnd;
}

}  // namespace

std::string relation_name(std::string_view text) {
  constexpr size_t kMaxBytes = 256;
  std::string name;
  bool was_lower = false;
  bool was_apart = false;
  while (!text.empty() && name.size() < kMaxBytes) {
    const auto c = static_cast<UChar32>(take_code_point(text));
    if (!u_isalnum(c)) {
      was_apart = true;
      continue;
    }
    if (!name.empty() && (was_apart || (was_lower && u_isupper(c)))) name += '_';
    append_code_point(name, static_cast<char32_t>(u_toupper(c)));
    was_lower = u_islower(c);
    was_apart = false;
  }
  return name.empty() ? "RELATES_TO" : name;
}

int64_t stated_at_us(const pb::EdgeRecord& fact) {
  const pb::PValue* value = fact.attributes.get(kStatedAt);
  const int64_t* us = value ? value->kind.timestamp_us() : nullptr;
  return us ? *us : fact.t_created_us;
}

void set_stated_at(pb::EdgeRecord& fact, int64_t us) {
  fact.attributes.insert_or_assign(kStatedAt, pb::PValue::timestamp_us(us));
}

bool holds_at(const pb::EdgeRecord& fact, int64_t now_us) {
  return fact.t_expired_us.value_or(kNever) > now_us && fact.t_invalid_us.value_or(kNever) > now_us;
}

bool was_over_when_stated(const pb::EdgeRecord& fact) {
  return fact.t_invalid_us && *fact.t_invalid_us <= stated_at_us(fact);
}

bool end_fact(pb::EdgeRecord& fact, int64_t end_us, int64_t now_us) {
  if (fact.t_valid_us) end_us = std::max(end_us, *fact.t_valid_us);
  if (fact.t_invalid_us && *fact.t_invalid_us <= end_us) return false;
  fact.t_invalid_us = end_us;
  if (end_us <= now_us && !fact.t_expired_us) fact.t_expired_us = now_us;
  return true;
}

std::optional<pb::EdgeRecord> restate(pb::EdgeRecord& fact, const Uuid16& episode,
                                      const FactEdge& stated, const FactBounds& bounds,
                                      int64_t reference_us, int64_t now_us) {
  const bool is_new = std::ranges::find(fact.episodes, episode.view()) == fact.episodes.end();
  const int64_t last_stated_us = stated_at_us(fact);
  if (fact.episodes.size() < kMaxEpisodes) {
    fact.episodes = graph::identity::merged_episode_provenance(std::move(fact.episodes), episode);
  }
  if (reference_us < last_stated_us) return std::nullopt;
  set_stated_at(fact, reference_us);

  // What nobody could place in time is replaced by what somebody can.
  if (fact.t_invalid_us == kFailClosedEnd) {
    if (bounds.t_invalid_us == kFailClosedEnd) return std::nullopt;
    fact.t_valid_us = bounds.t_valid_us;
    fact.t_invalid_us = bounds.t_invalid_us;
    return std::nullopt;
  }

  const bool is_over = bounds.t_invalid_us && *bounds.t_invalid_us <= reference_us;
  const bool is_later_period =
      fact.t_invalid_us && bounds.t_valid_us && *bounds.t_valid_us >= *fact.t_invalid_us;
  const bool had_ended = fact.t_invalid_us && *fact.t_invalid_us <= reference_us;
  // An episode that is enriched again says nothing new.
  if (is_new && had_ended && bounds.t_invalid_us != kFailClosedEnd &&
      (!is_over || is_later_period)) {
    pb::EdgeRecord history = fact;
    history.edge_uuid = fact_history_uuid(fact).to_bytes();
    std::erase(history.episodes, episode.view());
    set_stated_at(history, last_stated_us);

    fact.fact = stated.fact;
    fact.t_created_us = now_us;
    fact.t_expired_us.reset();
    fact.t_valid_us = bounds.t_valid_us.value_or(reference_us);
    fact.t_invalid_us = bounds.t_invalid_us;
    fact.episodes = {episode.to_bytes()};
    fact.attributes.erase("conflict_ref");
    return history;
  }

  const bool is_earlier_period = has_real_end(bounds.t_invalid_us) && fact.t_valid_us &&
                                 *bounds.t_invalid_us < *fact.t_valid_us;
  if (is_earlier_period) return std::nullopt;
  if (!fact.t_valid_us && bounds.t_valid_us &&
      *bounds.t_valid_us <= fact.t_invalid_us.value_or(kNever)) {
    fact.t_valid_us = bounds.t_valid_us;
  }
  if (has_real_end(bounds.t_invalid_us)) end_fact(fact, *bounds.t_invalid_us, now_us);
  return std::nullopt;
}

Uuid16 fact_history_uuid(const pb::EdgeRecord& ended) {
  Bytes payload = ended.name;
  append_be(payload, ended.t_invalid_us.value_or(0));
  return graph::identity::link_edge_uuid("kelbrant.enrich.fact_history.v1",
                                         Uuid16::load(ended.src.data()),
                                         Uuid16::load(ended.dst.data()), payload);
}

const pb::EdgeRecord* winner_of(const pb::EdgeRecord& new_fact, const pb::EdgeRecord& other) {
  const pb::EdgeRecord& winner = stated_at_us(other) > stated_at_us(new_fact) ? other : new_fact;
  return was_over_when_stated(winner) ? nullptr : &winner;
}

int64_t winner_start_us(const pb::EdgeRecord& winner) {
  return winner.t_valid_us.value_or(stated_at_us(winner));
}

}  // namespace kelbrant::enrich
