// The knobs of the search pipeline, named after the runtime settings that override them
// ("retrieval.clue.max_clues" is `clue.max_clues`).

#pragma once

#include <cstdint>
#include <string_view>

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
    uint64_t max_clues = 3;
    uint64_t conditioning_budget_tokens = 1536;
    uint64_t cache_ttl_s = 300;

    bool operator==(const Clue&) const = default;
  };

  struct Ppr {
    bool enabled = true;
    double damping = 0.85;
    uint64_t max_iters = 50;
    double tolerance = 1e-6;
    uint64_t node_cap = 20'000;
    uint64_t seed_top_k = 16;
    double hebbian_edge_alpha = 1.0;

    bool operator==(const Ppr&) const = default;
  };

  Clue clue{};
  Ppr ppr{};

  bool operator==(const RetrievalTuning&) const = default;
};

}  // namespace kelbrant::exec
