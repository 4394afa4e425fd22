#include "node/retrieval_tuning.h"

#include <string>

namespace kelbrant::node {

exec::RetrievalTuning resolve_tuning(const settings::Resolver& settings) {
  using Style = exec::RetrievalTuning::ClueStyle;
  exec::RetrievalTuning tuning;

  auto& clue = tuning.clue;
  clue.enabled = settings.get_bool("retrieval.clue.enabled");
  clue.intents =
      exec::RetrievalTuning::Intents::from_setting(settings.get_text("retrieval.clue.intents"));
  const std::string style = settings.get_text("retrieval.clue.style");
  clue.style = style == "questions"  ? Style::kQuestions
               : style == "evidence" ? Style::kEvidence
                                     : Style::kBoth;
  clue.max_clues = settings.get_u64("retrieval.clue.max_clues");
  clue.conditioning_budget_tokens = settings.get_u64("retrieval.clue.conditioning_budget_tokens");
  clue.cache_ttl_s = settings.get_u64("retrieval.clue.cache_ttl_s");

  auto& ppr = tuning.ppr;
  ppr.enabled = settings.get_bool("retrieval.ppr.enabled");
  ppr.damping = settings.get_f64("retrieval.ppr.damping");
  ppr.max_iters = settings.get_u64("retrieval.ppr.max_iters");
  ppr.tolerance = settings.get_f64("retrieval.ppr.tolerance");
  ppr.node_cap = settings.get_u64("retrieval.ppr.node_cap");
  ppr.seed_top_k = settings.get_u64("retrieval.ppr.seed_top_k");
  ppr.hebbian_edge_alpha = settings.get_f64("retrieval.ppr.hebbian_edge_alpha");
  return tuning;
}

void apply_tuning(const settings::Resolver& settings,
                  const std::vector<std::shared_ptr<exec::Engine>>& engines) {
  const exec::RetrievalTuning tuning = resolve_tuning(settings);
  for (const auto& engine : engines) engine->set_retrieval_tuning(tuning);
}

}  // namespace kelbrant::node
