// The fixture for tests of what turns leave in the graph: a shard in memory whose turns go through
// all stages, one after the other, as the worker would take them.

#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "enrich/stages/stages.h"
#include "enrich/stages/testing/scripted_model.h"
#include "exec/testing/searched_shard.h"
#include "wire/pb/memory.h"

namespace kelbrant::enrich {

// The moment at which a date begins: "2023-09-15".
int64_t at(std::string_view date);

class EnrichedShard {
 public:
  explicit EnrichedShard(StageConfiguration configuration = {});

  // Adds the turn to the group's session "chat", or to the one that the request names.
  Episode add(std::string_view date, std::string text, pb::AddEpisodeRequest request = {});

  // Takes episodes up to a state, all stages of each together.
  void advance(std::vector<Episode>& episodes, pb::EnrichState to = pb::EnrichState::kEnriched);

  // `add`, then `advance` to the end.
  Episode tell(std::string_view date, std::string text, pb::AddEpisodeRequest request = {});

  // Enriches it again from the start, as after a change of the prompts.
  void replay(Episode episode);

  // "Ada WORKS_AT Acme", in order: what holds today, or what held on a date. However many sentences
  // say it, it is listed once.
  std::vector<std::string> facts() const;
  std::vector<std::string> facts_as_of(std::string_view date) const;

  // The same facts as a search for a word finds them. Those that hold no longer are "(stale)", and
  // those that others contradict "(disputed)".
  std::vector<std::string> search(std::string word, std::string_view as_of = "");

  std::vector<pb::EdgeRecord> edges(uint32_t etype) const;
  std::vector<pb::NodeRecord> nodes(std::string_view label) const;
  std::string shown(const pb::EdgeRecord& fact) const;

  ScriptedModel& model() { return *model_; }
  inference::PromptRegistry& prompts() { return *prompts_; }
  inference::SharedRoleRegistry& roles() { return *roles_; }
  const Stages& stages() const { return *stages_; }
  exec::Engine& engine() { return *shard_.engine(); }
  void commit(pb::EnrichState target, Episode& episode, Bytes output);

 private:
  exec::SearchedShard shard_;
  const std::shared_ptr<ScriptedModel> model_ = std::make_shared<ScriptedModel>();
  const std::shared_ptr<inference::PromptRegistry> prompts_ =
      std::make_shared<inference::PromptRegistry>();
  const std::shared_ptr<inference::SharedRoleRegistry> roles_;
  const std::unique_ptr<Stages> stages_;
};

}  // namespace kelbrant::enrich
