#include "settings/new_value.h"

#include "base/testing/test.h"

namespace kelbrant::settings {
namespace {

TEST(NewValue, IsStoredInOneFormOrRefusedWithTheReason) {
  const struct {
    std::string_view key, text, answer;
  } cases[] = {
      {"debug_log.max_events", "99", "debug_log.max_events must be >= 100, got 99"},
      {"debug_log.max_events", "10000001",
       "debug_log.max_events must be <= 10000000, got 10000001"},
      {"debug_log.max_events", "-5",
       R"(debug_log.max_events expects a non-negative integer, got "-5")"},
      {"debug_log.max_events", "",
       R"(debug_log.max_events expects a non-negative integer, got "")"},
      {"retrieval.clue.max_clues", "+03", "3"},
      {"debug_log.enabled", "True", R"(debug_log.enabled expects true|false, got "True")"},
      {"debug_log.enabled", "true", "true"},
      {"retrieval.clue.style", "Both",
       R"(retrieval.clue.style expects one of questions|evidence|both, got "Both")"},
      {"retrieval.clue.style", "both", "both"},
      {"retrieval.ppr.damping", "nan", "retrieval.ppr.damping must be finite"},
      {"retrieval.ppr.damping", "1e400", "retrieval.ppr.damping must be finite"},
      {"retrieval.ppr.damping", "a", R"(retrieval.ppr.damping expects a number, got "a")"},
      {"retrieval.ppr.damping", "0.900", "0.900"},
      {"resources.memory_budget_fraction", "0.05",
       "resources.memory_budget_fraction must be > 0.05, got 0.05"},
      {"retrieval.clue.intents", "", ""},
  };
  for (const auto& [key, text, answer] : cases) {
    const auto value = normalised_value(*find_setting(key), text);
    EXPECT_EQ(value ? *value : value.error().message(), answer);
  }
}

}  // namespace
}  // namespace kelbrant::settings
