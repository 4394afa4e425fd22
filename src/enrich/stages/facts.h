// How facts live in time. A fact holds from `t_valid_us` to `t_invalid_us`, as far as anybody said,
// and `stated_at` is when it was last said. These rules use nothing but the records, so that the
// order in which turns are enriched does not change which facts hold in the end.
//
// Two entities can have several facts of one relation: a sentence for each new thing that was said
// of it ("Ada visits Rome", "Ada's passport was stolen in Rome"), and for each time that it began
// again.

#pragma once

#include <cstdint>
#include <limits>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "enrich/stages/changes.h"
#include "enrich/stages/outputs.h"
#include "graph/types.h"
#include "wire/pb/records.h"

namespace kelbrant::enrich {

// The end of a fact whose stated end lies before its start: it is never shown.
inline constexpr int64_t kFailClosedEnd = std::numeric_limits<int64_t>::min();

// "works at" and "worksAt" are both WORKS_AT.
std::string relation_name(std::string_view text);

// Terms do not tell: "Ada is not allergic to nuts" has the same as "Ada is allergic to nuts".
bool denies(std::string_view sentence);

int64_t stated_at_us(const pb::EdgeRecord& fact);
void set_stated_at(pb::EdgeRecord& fact, int64_t us);

// Also true of a fact that has faded from searches.
bool holds_at(const pb::EdgeRecord& fact, int64_t now_us);

// "I used to work at Acme." Such a fact ends no other.
bool was_over_when_stated(const pb::EdgeRecord& fact);

// Ends the fact, but never before its start and never later than it has ended already. A plan that
// ends at its start is off at once. False if nothing changed. `now_us` is when the graph learned of
// it.
bool end_fact(pb::EdgeRecord& fact, int64_t end_us, int64_t now_us);

// One sentence of a turn about a relation between two entities.
struct Statement {
  // `known_words` are those of its relation and its entities, which say nothing new.
  Statement(const Uuid16& episode, std::string_view fact, std::string_view known_words,
            const FactBounds& bounds, int64_t said_at_us);

  // Whether the stated period was over at `said_at_us`.
  bool is_over() const;

  Uuid16 episode;
  std::vector<std::string> news;  // its other words, as terms
  bool is_denial;
  FactBounds bounds;
  int64_t said_at_us;
};

// Which of the known facts of its relation a statement repeats; null if it tells something new, or
// that the relation holds again after it had ended. A turn that is enriched again tells nothing
// new; `told` has the facts that this enrichment has found or added.
pb::EdgeRecord* find_restated(std::span<pb::EdgeRecord> known, const Statement& statement,
                              const std::set<Uuid16>& told);

// Sets the start of a fact that has none to that of the bounds, unless it is after `latest_us`.
// False if nothing changed.
bool take_start(pb::EdgeRecord& fact, const FactBounds& bounds, int64_t latest_us);

// Adds the statement's episode to the fact, and its start if the fact has none. A fact that has
// faded comes back. Returns the end that the statement tells of, if any. A statement older than the
// fact's last one only adds its episode.
std::optional<int64_t> restate(pb::EdgeRecord& fact, const Statement& statement);

// The bounds of a new fact. What the statement leaves open is taken from the known facts of its
// relation that hold at that time.
FactBounds bounds_of_new(const Statement& statement, std::span<const pb::EdgeRecord> known);

// The uuid of a fact whose relation was known before.
Uuid16 retold_fact_uuid(const Uuid16& episode, const FactEdge& fact);

// Ends the fact, and with it all that was said of the same relation before `said_at_us`, or at that
// time by other turns than `episode`. Returns those that have ended by this.
graph::Result<std::vector<Uuid16>> end_relation(GraphChanges& changes, const pb::EdgeRecord& fact,
                                                int64_t end_us, int64_t said_at_us,
                                                const Uuid16& episode);

// Of two facts that cannot hold at once, the one that does; null if neither ends the other. The one
// stated later wins, and a new one over an old one.
const pb::EdgeRecord* winner_of(const pb::EdgeRecord& new_fact, const pb::EdgeRecord& other);

// Since when a winner holds, and so until when the loser did.
int64_t winner_start_us(const pb::EdgeRecord& winner);

}  // namespace kelbrant::enrich
