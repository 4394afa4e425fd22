// The legs of a search: each finds candidates in its own way, by words, by vectors or by the graph.

#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "exec/search/candidate.h"
#include "exec/search/context.h"

namespace kelbrant::exec::search {

// Statistics of one full-text field over several shards, so that all of them score alike.
struct GlobalFieldStats {
  uint64_t doc_count = 0;
  std::map<std::string, uint64_t, std::less<>> doc_freqs;  // by term
  float avg_doc_len = 0;
};
using GlobalBm25 = std::map<uint8_t, GlobalFieldStats>;  // by field

// How many candidates a leg of a search gives.
inline constexpr uint64_t kLegLimit = 256;

struct LegRequest {
  std::string_view query;
  uint64_t limit = kLegLimit;
  // The session whose previous answers are continued, by its key in the store.
  std::optional<Uuid16> session = {};
  const GlobalBm25* global = nullptr;  // null: the shard's own statistics
  std::string_view group_id = {};      // the first of the request
};

// Fails if the retriever asks for something that does not exist. One that finds nothing gives an
// empty leg.
Result<Leg> run_leg(SearchContext& context, const pb::Retriever& retriever,
                    const LegRequest& request);

}  // namespace kelbrant::exec::search
