// The knobs of the search pipeline, named after the runtime settings that override them
// ("retrieval.clue.max_clues" is `clue.max_clues`).

#pragma once

#include <cstdint>
#include <string_view>

#include "settings/catalog.h"

namespace kelbrant::exec {

struct RetrievalTuning {
  enum class ClueStyle : uint8_t { kQuestions = 0, kEvidence = 1, kBoth = 2 };

  // The query intents for which clues are made.
  struct Intents {
    bool fact_lookup = false;
    bool multi_hop = false;
    bool community = true;
    bool generation = true;

    // From names such as "fact_lookup,multi_hop", or "all". Unknown ones are passed over; if none
    // is known, these are the defaults.
    static Intents from_setting(std::string_view text);

    bool operator==(const Intents&) const = default;
  };

  struct Clue {
    bool enabled = true;
    Intents intents{};
    ClueStyle style = ClueStyle::kBoth;
    uint64_t max_clues = settings::default_of("retrieval.clue.max_clues");
    uint64_t conditioning_budget_tokens =
        settings::default_of("retrieval.clue.conditioning_budget_tokens");
    uint64_t cache_ttl_s = settings::default_of("retrieval.clue.cache_ttl_s");

    bool operator==(const Clue&) const = default;
  };

  struct Ppr {
    bool enabled = true;
    double damping = settings::default_of<double>("retrieval.ppr.damping");
    uint64_t max_iters = settings::default_of("retrieval.ppr.max_iters");
    double tolerance = settings::default_of<double>("retrieval.ppr.tolerance");
    uint64_t node_cap = settings::default_of("retrieval.ppr.node_cap");
    uint64_t seed_top_k = settings::default_of("retrieval.ppr.seed_top_k");
    double hebbian_edge_alpha = settings::default_of<double>("retrieval.ppr.hebbian_edge_alpha");

    bool operator==(const Ppr&) const = default;
  };

  Clue clue{};
  Ppr ppr{};

  bool operator==(const RetrievalTuning&) const = default;
};

}  // namespace kelbrant::exec
