#include "node/retrieval_tuning.h"

#include <string_view>

#include "base/testing/test.h"

namespace kelbrant::node {
namespace {

using Tuning = exec::RetrievalTuning;
using Intents = Tuning::Intents;

TEST(RetrievalTuning, IntentsAreNamedOrTheDefaults) {
  struct {
    std::string_view text;
    Intents intents;
  } cases[] = {
      {" all ", {true, true, true, true}},
      {"multi_hop , community", {false, true, true, false}},
      {"generation", {false, false, false, true}},
      {"fact_lookup,bogus", {true, false, false, false}},
      {"", {false, false, true, true}},
      {"ALL", {false, false, true, true}},
  };
  for (const auto& [text, intents] : cases) EXPECT_EQ(Intents::from_setting(text), intents) << text;
}

TEST(RetrievalTuning, SettingsReachTheEngines) {
  TempDir dir;
  const auto engine = must(exec::Engine::open(dir.path()));
  const auto settings = std::make_shared<settings::Resolver>();
  EXPECT_EQ(resolve_tuning(*settings), Tuning());

  settings->set_node("retrieval.clue.style", "evidence");
  settings->set_node("retrieval.ppr.enabled", "false");
  settings->set_node("retrieval.ppr.damping", "0.5");
  settings->set_node("retrieval.clue.max_clues", "many");
  Tuning expected;
  expected.clue.style = Tuning::ClueStyle::kEvidence;
  expected.ppr.enabled = false;
  expected.ppr.damping = 0.5;
  apply_tuning(*settings, {engine});
  EXPECT_EQ(engine->retrieval_tuning(), expected);
}

}  // namespace
}  // namespace kelbrant::node
