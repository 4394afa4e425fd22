// How facts live in time. A fact holds from `t_valid_us` to `t_invalid_us`, as far as anybody said,
// and `stated_at` is when it was last said. These rules decide from records alone, so that a story
// told in any order leaves the same present.

#pragma once

#include <cstdint>
#include <limits>
#include <optional>
#include <string>
#include <string_view>

#include "enrich/stages/outputs.h"
#include "graph/types.h"
#include "wire/pb/records.h"

namespace kelbrant::enrich {

// The end of a fact whose stated end lies before its start: it is never shown.
inline constexpr int64_t kFailClosedEnd = std::numeric_limits<int64_t>::min();

// "works at" and "worksAt" are both WORKS_AT.
std::string relation_name(std::string_view text);

int64_t stated_at_us(const pb::EdgeRecord& fact);
void set_stated_at(pb::EdgeRecord& fact, int64_t us);

bool holds_at(const pb::EdgeRecord& fact, int64_t now_us);

// "I used to work at Acme." Such a fact ends no other.
bool was_over_when_stated(const pb::EdgeRecord& fact);

// Ends the fact, but never before its start and never later than it has ended already. False if
// nothing changed. `now_us` is when the graph learned of it.
bool end_fact(pb::EdgeRecord& fact, int64_t end_us, int64_t now_us);

// What a turn says of a fact that is stored already. It can tell when the fact began and ended, and
// that it holds again after it had ended. That period then lives on in the record returned, which
// has a uuid of its own. A turn that was said before others only confirms what they said.
std::optional<pb::EdgeRecord> restate(pb::EdgeRecord& fact, const Uuid16& episode,
                                      const FactEdge& stated, const FactBounds& bounds,
                                      int64_t reference_us, int64_t now_us);

// The uuid under which a period that is over stays, when the fact holds again.
Uuid16 fact_history_uuid(const pb::EdgeRecord& ended);

// Of two facts that cannot hold at once, the one that does; null if neither ends the other. The one
// stated later wins, and a new one over an old one.
const pb::EdgeRecord* winner_of(const pb::EdgeRecord& new_fact, const pb::EdgeRecord& other);

// Since when a winner holds, and so until when the loser did.
int64_t winner_start_us(const pb::EdgeRecord& winner);

}  // namespace kelbrant::enrich
