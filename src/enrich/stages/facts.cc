#include "enrich/stages/facts.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include <unicode/uchar.h>

#include "base/text/utf8.h"
#include "graph/attributes.h"
#include "graph/identity.h"
#include "graph/text/tokenizer.h"
#include "graph/text/unicode.h"
#include "graph/text/words.h"

namespace kelbrant::enrich {
namespace {

constexpr std::string_view kStatedAt = "stated_at";
constexpr int64_t kNever = std::numeric_limits<int64_t>::max();

// Episodes that a fact remembers. Records have a maximum size, and by then one more adds nothing.
constexpr size_t kMaxEpisodes = 4096;

bool has_real_end(const std::optional<int64_t>& end_us) {
  return end_us && *end_us != kFailClosedEnd;
}

std::set<std::string> terms_of(std::string_view text) {
  std::vector<std::string> terms = graph::Tokenizer().tokenize(text);
  return {std::move_iterator(terms.begin()), std::move_iterator(terms.end())};
}

bool says_all(const pb::EdgeRecord& fact, const Statement& statement) {
  return denies(fact.fact) == statement.is_denial &&
         std::ranges::includes(terms_of(fact.fact), statement.news);
}

// Whether searches hide the fact only because nobody has used it.
bool has_faded(const pb::EdgeRecord& fact) {
  return fact.t_expired_us && fact.t_invalid_us.value_or(kNever) > *fact.t_expired_us &&
         fact.attributes.contains(graph::kDegradationTier);
}

void bring_back_if_faded(pb::EdgeRecord& fact) {
  if (!has_faded(fact)) return;
  fact.t_expired_us.reset();
  fact.attributes.erase(graph::kDegradationTier);
}

// A plan that is off ends where it begins.
bool is_off(const pb::EdgeRecord& fact) {
  return fact.t_expired_us && fact.t_valid_us && fact.t_invalid_us == fact.t_valid_us;
}

// Whether the statement says that the relation holds again, or did, after the fact had ended.
bool begins_anew(const pb::EdgeRecord& fact, const Statement& statement) {
  const FactBounds& bounds = statement.bounds;
  if (statement.said_at_us < stated_at_us(fact) || bounds.t_invalid_us == kFailClosedEnd ||
      !has_real_end(fact.t_invalid_us) ||
      (*fact.t_invalid_us > statement.said_at_us && !is_off(fact))) {
    return false;
  }
  return !statement.is_over() || (bounds.t_valid_us && *bounds.t_valid_us >= *fact.t_invalid_us);
}

// "Ada left Acme" is about the end of "Ada works at Acme". As a fact of its own it would be true of
// the years in which she was there.
bool only_ends(const pb::EdgeRecord& fact, const Statement& statement) {
  const FactBounds& bounds = statement.bounds;
  return statement.is_over() && has_real_end(bounds.t_invalid_us) && !bounds.t_valid_us &&
         stated_at_us(fact) <= statement.said_at_us &&
         fact.t_valid_us.value_or(*bounds.t_invalid_us) <= *bounds.t_invalid_us &&
         fact.t_invalid_us.value_or(kNever) > *bounds.t_invalid_us;
}

}  // namespace

std::string relation_name(std::string_view text) {
  constexpr size_t kMaxBytes = 256;
  std::string name;
  bool was_lower = false;
  bool was_apart = false;
  while (!text.empty() && name.size() < kMaxBytes) {
    const auto c = static_cast<UChar32>(take_code_point(text));
    if (!was_apart && !name.empty() && (U_GET_GC_MASK(c) & U_GC_M_MASK)) {
      append_code_point(name, static_cast<char32_t>(c));  // a vowel in Hindi, say
      continue;
    }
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

bool denies(std::string_view sentence) {
  constexpr std::string_view kDenials[] = {
      "cannot", "geen",    "ikke", "inte",    "jamais", "never", "nicht",
      "nie",    "niemals", "niet", "no",      "non",    "not",   "nunca",
      "não",    "pas",     "sans", "without", "не",     "不",    "没"};
  std::string word;
  while (!sentence.empty()) {
    word.clear();
    graph::append_lowercase(word, graph::take_segment(sentence).text);
    if (word.starts_with("kein") || word.ends_with("n't") || word.ends_with("n’t") ||
        std::ranges::count(kDenials, word)) {
      return true;
    }
  }
  return false;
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
  return fact.t_invalid_us.value_or(kNever) > now_us &&
         (fact.t_expired_us.value_or(kNever) > now_us || has_faded(fact));
}

bool was_over_when_stated(const pb::EdgeRecord& fact) {
  return fact.t_invalid_us && *fact.t_invalid_us <= stated_at_us(fact);
}

bool end_fact(pb::EdgeRecord& fact, int64_t end_us, int64_t now_us) {
  if (fact.t_valid_us) end_us = std::max(end_us, *fact.t_valid_us);
  if (fact.t_invalid_us && *fact.t_invalid_us <= end_us) return false;
  fact.t_invalid_us = end_us;
  const bool is_over = end_us <= now_us || end_us == fact.t_valid_us;
  if (is_over && !fact.t_expired_us) fact.t_expired_us = now_us;
  return true;
}

Statement::Statement(const Uuid16& episode, std::string_view fact, std::string_view known_words,
                     const FactBounds& bounds, int64_t said_at_us)
    : episode(episode), is_denial(denies(fact)), bounds(bounds), said_at_us(said_at_us) {
  const std::set<std::string> known = terms_of(known_words);
  std::ranges::set_difference(terms_of(fact), known, std::back_inserter(news));
}

bool Statement::is_over() const {
  return bounds.t_invalid_us && *bounds.t_invalid_us <= said_at_us;
}

pb::EdgeRecord* find_restated(std::span<pb::EdgeRecord> known, const Statement& statement,
                              const std::set<Uuid16>& told) {
  // From the weakest reason to the best.
  enum class Reason : uint8_t { kNone, kEnds, kSameTurn, kSaysAll, kSaysAllInSameTurn };
  const auto reason_for = [&](const pb::EdgeRecord& fact) {
    const bool is_of_turn =
        std::ranges::find(fact.episodes, statement.episode.view()) != fact.episodes.end();
    if ((is_of_turn || !begins_anew(fact, statement)) && says_all(fact, statement)) {
      return is_of_turn ? Reason::kSaysAllInSameTurn : Reason::kSaysAll;
    }
    if (is_of_turn && !told.contains(Uuid16::load(fact.edge_uuid.data()))) return Reason::kSameTurn;
    return only_ends(fact, statement) ? Reason::kEnds : Reason::kNone;
  };
  // Among facts with the same reason, the one that was stated last.
  std::pair best(Reason::kNone, kNever);
  pb::EdgeRecord* found = nullptr;
  for (pb::EdgeRecord& fact : known) {
    const std::pair match(reason_for(fact), stated_at_us(fact));
    if (match <= best) continue;
    best = match;
    found = &fact;
  }
  return found;
}

bool take_start(pb::EdgeRecord& fact, const FactBounds& bounds, int64_t latest_us) {
  latest_us = std::min(latest_us, fact.t_invalid_us.value_or(kNever));
  if (fact.t_valid_us || !bounds.t_valid_us || *bounds.t_valid_us > latest_us) return false;
  fact.t_valid_us = bounds.t_valid_us;
  return true;
}

std::optional<int64_t> restate(pb::EdgeRecord& fact, const Statement& statement) {
  if (fact.episodes.size() < kMaxEpisodes) {
    fact.episodes =
        graph::identity::merged_episode_provenance(std::move(fact.episodes), statement.episode);
  }
  const int64_t known_us = stated_at_us(fact);
  if (statement.said_at_us < known_us) return std::nullopt;
  set_stated_at(fact, statement.said_at_us);

  const FactBounds& bounds = statement.bounds;
  // A fact whose bounds made no sense takes those of the statement, if these do.
  if (fact.t_invalid_us == kFailClosedEnd) {
    if (bounds.t_invalid_us == kFailClosedEnd) return std::nullopt;
    fact.t_valid_us = bounds.t_valid_us;
    fact.t_invalid_us = bounds.t_invalid_us;
    bring_back_if_faded(fact);
    return std::nullopt;
  }
  const bool is_earlier_period = has_real_end(bounds.t_invalid_us) && fact.t_valid_us &&
                                 *bounds.t_invalid_us < *fact.t_valid_us;
  if (is_earlier_period) return std::nullopt;
  bring_back_if_faded(fact);
  // It held when it was said before, whatever a later turn gives as its start.
  take_start(fact, bounds, statement.said_at_us > known_us ? known_us : kNever);
  return has_real_end(bounds.t_invalid_us) ? bounds.t_invalid_us : std::nullopt;
}

FactBounds bounds_of_new(const Statement& statement, std::span<const pb::EdgeRecord> known) {
  constexpr int64_t kAlways = std::numeric_limits<int64_t>::min();
  FactBounds bounds = statement.bounds;
  const int64_t at_us = statement.said_at_us;
  int64_t start_us = kNever;  // of what held then
  int64_t end_us = kAlways;
  bool had_ended = false;
  bool is_planned = false;
  for (const pb::EdgeRecord& fact : known) {
    if (fact.t_invalid_us == kFailClosedEnd) continue;
    const int64_t from_us = fact.t_valid_us.value_or(kAlways);
    const int64_t until_us = fact.t_invalid_us.value_or(kNever);
    had_ended |= until_us <= at_us;
    is_planned |= from_us > at_us && stated_at_us(fact) <= at_us;
    if (from_us > at_us || until_us <= at_us) continue;
    start_us = std::min(start_us, from_us);
    end_us = std::max(end_us, until_us);
  }
  if (start_us == kNever) {
    // The relation had ended, and nobody said when it began again: it begins with the statement.
    if (had_ended && !bounds.t_valid_us && !statement.is_over()) bounds.t_valid_us = at_us;
    // "I am no longer moving to Paris": what has not begun cannot end, but is off from now on.
    if (is_planned && statement.is_denial && !bounds.t_valid_us && bounds.t_invalid_us == at_us) {
      bounds.t_invalid_us.reset();
    }
    return bounds;
  }
  if (!bounds.t_valid_us && start_us != kAlways) bounds.t_valid_us = start_us;
  if (!bounds.t_invalid_us && end_us != kNever) bounds.t_invalid_us = end_us;
  return bounds;
}

Uuid16 retold_fact_uuid(const Uuid16& episode, const FactEdge& fact) {
  Bytes payload = episode.to_bytes();
  payload += fact.name;
  payload += '\0';
  payload += fact.fact;
  return graph::identity::link_edge_uuid("kelbrant.enrich.retold_fact.v1", fact.source, fact.target,
                                         payload);
}

graph::Result<std::vector<Uuid16>> end_relation(GraphChanges& changes, const pb::EdgeRecord& fact,
                                                int64_t end_us, int64_t said_at_us,
                                                const Uuid16& episode) {
  // Turns that are dated by day share their time. What began at the end itself may have come after.
  const auto is_earlier = [&](const pb::EdgeRecord& other) {
    const bool is_same_period = other.t_valid_us == fact.t_valid_us;  // maybe of a plan
    if (stated_at_us(other) != said_at_us) {
      return stated_at_us(other) < said_at_us &&
             (is_same_period || other.t_valid_us.value_or(end_us) <= end_us);
    }
    return (is_same_period || !other.t_valid_us || *other.t_valid_us < end_us) &&
           std::ranges::find(other.episodes, episode.view()) == other.episodes.end();
  };
  std::vector<pb::EdgeRecord> facts{fact};
  for (pb::EdgeRecord& other : TRY(changes.facts_of(Uuid16::load(fact.src.data()),
                                                    Uuid16::load(fact.dst.data()), fact.name))) {
    if (other.edge_uuid != fact.edge_uuid && is_earlier(other)) facts.push_back(std::move(other));
  }
  std::vector<Uuid16> ended;
  for (pb::EdgeRecord& told : facts) {
    if (!end_fact(told, end_us, changes.now_us())) continue;
    ended.push_back(Uuid16::load(told.edge_uuid.data()));
    TRY(changes.put(std::move(told)));
  }
  return ended;
}

const pb::EdgeRecord* winner_of(const pb::EdgeRecord& new_fact, const pb::EdgeRecord& other) {
  const pb::EdgeRecord& winner = stated_at_us(other) > stated_at_us(new_fact) ? other : new_fact;
  return was_over_when_stated(winner) ? nullptr : &winner;
}

int64_t winner_start_us(const pb::EdgeRecord& winner) {
  return winner.t_valid_us.value_or(stated_at_us(winner));
}

}  // namespace kelbrant::enrich
