// To INVALIDATED: which facts the new ones end. The models say what cannot hold at once; which of
// the two gives way is decided from the records, when the output is committed.

#include <algorithm>
#include <map>
#include <set>
#include <utility>

#include "enrich/stages/candidates.h"
#include "enrich/stages/contradiction.h"
#include "enrich/stages/facts.h"
#include "enrich/stages/stage.h"
#include "graph/builtins/names.h"

namespace kelbrant::enrich {
namespace {

constexpr Prompts kInvalidation{"invalidation", "invalidation_batch", "invalidation_flush"};

using FactCandidates = std::vector<FactCandidate>;

SearchLimits limits_of(const StageTools& tools) {
  return {.count = tools.configuration.temporal.max_candidates,
          .min_similarity = tools.configuration.temporal.min_similarity};
}

FactEdge fact_of(const FactCandidate& candidate) {
  return {.uuid = candidate.uuid,
          .source = Uuid16::load(candidate.record.src.data()),
          .target = Uuid16::load(candidate.record.dst.data()),
          .name = candidate.record.name,
          .fact = candidate.record.fact};
}

// Who says once more where she lives has not called off her move.
bool only_repeats(const pb::EdgeRecord& fact, const pb::EdgeRecord& plan) {
  return fact.episodes.size() > 1 && fact.t_invalid_us && fact.t_invalid_us == plan.t_valid_us &&
         !denies(fact.fact);
}

// The stored facts that a new one may end: none if it is gone, or was over when it was stated.
Result<FactCandidates> rivals_of(Candidates& graph, const StageTools& tools, const Uuid16& episode,
                                 const FactEdge& fact, const PackedVector& vector) {
  const auto record = TRY(graph.fact(fact.uuid));
  if (!record || was_over_when_stated(*record)) return {};
  FactCandidates rivals = TRY(
      graph.lookup_fact_candidates(fact, vector.values, {.episode = episode}, limits_of(tools)));
  std::erase_if(rivals,
                [&](const FactCandidate& rival) { return only_repeats(*record, rival.record); });
  return rivals;
}

// A fact that a contradiction ends, as the records are now; `end_facts` decides again.
struct Ending {
  FactCandidate fact;
  int64_t winner_stated_us = 0;
};

// The invalidations of one episode while they are being worked out.
class Plan {
 public:
  // `place` is that of the episode in the run.
  Plan(const StageTools& tools, const Episode& episode, size_t place, InvalidatedBlob output)
      : tools_(tools), episode_(episode), place_(place), output_(std::move(output)) {}

  // Adds the questions about the new facts. Relations that exclude each other by name need no
  // model.
  Result<> find_candidates(std::vector<Question>& questions) {
    Candidates graph(tools_.engine, episode_.second);
    for (size_t i = 0; i < output_.new_edges.size(); ++i) {
      const FactEdge& fact = output_.new_edges[i];
      FactCandidates candidates =
          TRY(rivals_of(graph, tools_, episode_.first, fact, output_.vectors[i]));
      for (const FactCandidate& candidate : candidates) seen_.insert(candidate.uuid);
      if (candidates.empty() || end_antonyms(fact, candidates)) continue;
      questions.push_back({place_, TRY(item_of(graph, fact, fact.fact, candidates)).context()});
      asked_.emplace_back(&fact, std::move(candidates));
    }
    return {};
  }

  // In the order of the questions.
  void take_verdict(const InvalidationVerdict& verdict) {
    const auto& [fact, candidates] = asked_[answered_++];
    if (!verdict.contradicts) return;
    if (const FactCandidate* named = named_by(verdict, candidates)) {
      output_.invalidations.push_back({fact->uuid, named->uuid});
      return;
    }
    Conflict conflict{{fact->uuid}};
    for (const FactCandidate& candidate : candidates) {
      conflict.disputed_facts.push_back(candidate.uuid);
    }
    output_.conflicts.push_back(std::move(conflict));
  }

  // What ends together with the facts that have been found to end.
  Result<> propagate_invalidations(const Asker& asker) {
    std::vector<Ending> endings = TRY(first_endings());
    std::set<Uuid16> done;
    for (const Ending& ending : endings) done.insert(ending.fact.uuid);
    const uint32_t hops = tools_.configuration.temporal.propagation_hops;
    for (uint32_t hop = 0; hop < hops && !endings.empty(); ++hop) {
      std::vector<Question> questions;
      std::vector<std::pair<Ending, FactCandidates>> asked;
      TRY(find_dependents(endings, done, questions, asked));
      const auto verdicts = TRY(asker.ask<InvalidationVerdict>(kInvalidation, questions));
      endings.clear();
      for (size_t i = 0; i < verdicts.size(); ++i) {
        const auto& [ending, candidates] = asked[i];
        const FactCandidate* named = named_by(verdicts[i], candidates);
        if (!verdicts[i].contradicts || !named || !done.insert(named->uuid).second) continue;
        output_.consequences.push_back({ending.fact.uuid, named->uuid});
        endings.push_back({*named, ending.winner_stated_us});
      }
    }
    return {};
  }

  Bytes take() && {
    output_.candidates_seen = {seen_.begin(), seen_.end()};
    return to_blob(output_);
  }

 private:
  bool end_antonyms(const FactEdge& fact, const FactCandidates& candidates) {
    bool any = false;
    for (const FactCandidate& candidate : candidates) {
      const bool same_ends =
          candidate.record.src == fact.source.view() && candidate.record.dst == fact.target.view();
      if (!same_ends || !structural_contradiction(fact.name, candidate.record.name)) continue;
      output_.invalidations.push_back({fact.uuid, candidate.uuid});
      any = true;
    }
    return any;
  }

  static Result<InvalidationItem> item_of(Candidates& graph, const FactEdge& fact, std::string text,
                                          const FactCandidates& candidates) {
    InvalidationItem item;
    item.new_fact.name = fact.name;
    item.new_fact.fact = std::move(text);
    item.new_fact.source_entity = TRY(graph.name_of(fact.source));
    item.new_fact.target_entity = TRY(graph.name_of(fact.target));
    for (const FactCandidate& candidate : candidates) {
      item.candidates.push_back({.uuid = storage::uuid_text(candidate.uuid),
                                 .name = candidate.record.name,
                                 .fact = candidate.record.fact});
    }
    return item;
  }

  static const FactCandidate* named_by(const InvalidationVerdict& verdict,
                                       const FactCandidates& candidates) {
    const auto uuid = storage::parse_uuid(verdict.contradicted_edge_uuid.value_or(""));
    if (!uuid) return nullptr;
    const auto named = std::ranges::find(candidates, *uuid, &FactCandidate::uuid);
    return named == candidates.end() ? nullptr : &*named;
  }

  Result<std::vector<Ending>> first_endings() {
    std::vector<Ending> endings;
    Candidates graph(tools_.engine, episode_.second);
    for (const Contradiction& found : output_.invalidations) {
      auto fact = TRY(graph.fact(found.new_fact));
      auto other = TRY(graph.fact(found.candidate));
      if (!fact || !other) continue;
      const pb::EdgeRecord* winner = winner_of(*fact, *other);
      if (!winner) continue;
      const int64_t stated_us = stated_at_us(*winner);
      if (winner == &*fact) {
        endings.push_back({{found.candidate, *std::move(other)}, stated_us});
      } else {
        endings.push_back({{found.new_fact, *std::move(fact)}, stated_us});
      }
    }
    return endings;
  }

  // Finds the facts that could end together with `endings`, and adds the questions about them.
  Result<> find_dependents(std::vector<Ending>& endings, const std::set<Uuid16>& done,
                           std::vector<Question>& questions,
                           std::vector<std::pair<Ending, FactCandidates>>& asked) {
    Candidates graph(tools_.engine, episode_.second);
    for (Ending& ending : endings) {
      const FactEdge fact = fact_of(ending.fact);
      const auto known = std::ranges::find(output_.new_edges, fact.uuid, &FactEdge::uuid);
      const std::vector<float> vector =
          known == output_.new_edges.end()
              ? TRY(graph.fact_vector(fact.uuid))
              : output_.vectors[known - output_.new_edges.begin()].values;
      FactCandidates candidates = TRY(graph.lookup_fact_candidates(
          fact, vector, {.episode = episode_.first, .latest_us = ending.winner_stated_us},
          limits_of(tools_)));
      std::erase_if(candidates,
                    [&](const FactCandidate& candidate) { return done.contains(candidate.uuid); });
      if (candidates.empty()) continue;
      questions.push_back(
          {place_,
           TRY(item_of(graph, fact, "No longer true: " + fact.fact, candidates)).context()});
      asked.emplace_back(std::move(ending), std::move(candidates));
    }
    return {};
  }

  const StageTools& tools_;
  const Episode& episode_;
  const size_t place_;
  InvalidatedBlob output_;
  std::set<Uuid16> seen_;
  std::vector<std::pair<const FactEdge*, FactCandidates>> asked_;
  size_t answered_ = 0;
};

}  // namespace

Result<std::vector<Bytes>> plan_invalidation_blobs_multi(const StageTools& tools,
                                                         Episodes episodes) {
  using inference::PipelineRole;
  const StageProvenance invalidator =
      TRY(tools.provenance(PipelineRole::kInvalidator, kInvalidation.single));
  const Asker asker = tools.asker(PipelineRole::kInvalidator, invalidator);

  std::vector<TemporalExtractedBlob> extracted;
  std::vector<std::string> texts;
  for (const auto& [uuid, checkpoint] : episodes) {
    extracted.push_back(TRY(from_blob<TemporalExtractedBlob>(checkpoint.stage_output_blob)));
    Candidates graph(tools.engine, checkpoint);
    for (FactEdge& fact : extracted.back().edges) {
      TRY(graph.follow_merges(fact));
      texts.push_back(fact.fact);
    }
  }
  std::vector<inference::Embedding> vectors = TRY(tools.embed(texts));
  auto vector = vectors.begin();

  std::vector<std::unique_ptr<Plan>> plans;
  std::vector<Question> questions;
  for (size_t i = 0; i < extracted.size(); ++i) {
    InvalidatedBlob output{.new_edges = std::move(extracted[i].edges),
                           .resolved_entities = std::move(extracted[i].resolved_entities),
                           .invalidator = invalidator};
    for (size_t n = 0; n < output.new_edges.size(); ++n) {
      output.vectors.push_back({std::move(*vector++)});
    }
    plans.push_back(std::make_unique<Plan>(tools, episodes[i], i, std::move(output)));
    TRY(plans.back()->find_candidates(questions));
  }
  const auto verdicts = TRY(asker.ask<InvalidationVerdict>(kInvalidation, questions));
  for (size_t i = 0; i < verdicts.size(); ++i) {
    plans[questions[i].episode]->take_verdict(verdicts[i]);
  }
  std::vector<Bytes> blobs;
  for (const auto& plan : plans) {
    TRY(plan->propagate_invalidations(asker));
    blobs.push_back(std::move(*plan).take());
  }
  return blobs;
}

Result<bool> invalidation_candidates_stale(const StageTools& tools, const Episode& episode,
                                           const InvalidatedBlob& plan) {
  Candidates graph(tools.engine, episode.second);
  for (size_t i = 0; i < plan.new_edges.size() && i < plan.vectors.size(); ++i) {
    for (const FactCandidate& found :
         TRY(rivals_of(graph, tools, episode.first, plan.new_edges[i], plan.vectors[i]))) {
      if (!std::ranges::binary_search(plan.candidates_seen, found.uuid)) return true;
    }
  }
  return false;
}

// --- Inside the write gate ---

namespace {

bool is_same_relation(const pb::EdgeRecord& a, const pb::EdgeRecord& b) {
  return a.src == b.src && a.dst == b.dst && a.name == b.name;
}

// Whether something else gives way when the fact begins, as the old home does to a new one.
Result<bool> replaces_another(GraphChanges& changes, const pb::EdgeRecord& fact) {
  const auto facts = TRY(changes.facts_of(Uuid16::load(fact.src.data()), {}, fact.name));
  return std::ranges::any_of(facts, [&](const pb::EdgeRecord& other) {
    return other.dst != fact.dst && other.t_invalid_us == fact.t_valid_us;
  });
}

// Whether something else begins when the fact ends, as the new home does.
Result<bool> is_replaced(GraphChanges& changes, const pb::EdgeRecord& fact) {
  const auto facts = TRY(changes.facts_of(Uuid16::load(fact.src.data()), {}, fact.name));
  return std::ranges::any_of(facts, [&](const pb::EdgeRecord& other) {
    return other.t_valid_us == fact.t_invalid_us && other.t_invalid_us != other.t_valid_us;
  });
}

// The plan never begins, so what was to end with it goes on: all of it if the winner only denies
// the plan, or else the winner's own relation. The rest ends when the winner starts. Returns
// whether there is such a rest.
Result<bool> call_off(GraphChanges& changes, const pb::EdgeRecord& plan,
                      const pb::EdgeRecord& winner) {
  const int64_t start_us = winner_start_us(winner);
  // "The move to Paris fell through" has no date, and "to Paris on 15 May, not on 1 June" its own.
  const bool has_own_start =
      winner.t_valid_us &&
      !(denies(winner.fact) && (start_us == stated_at_us(winner) || start_us == plan.t_valid_us));
  const bool only_denies = is_same_relation(plan, winner) && !has_own_start;
  // What was to end itself replaces nothing when it goes on.
  std::optional<Uuid16> target;
  if (!only_denies && winner.t_invalid_us == plan.t_valid_us) {
    target = Uuid16::load(winner.dst.data());
  }
  bool ends_any = false;
  for (pb::EdgeRecord& fact :
       TRY(changes.facts_of(Uuid16::load(winner.src.data()), target, winner.name))) {
    const bool is_plan = fact.t_valid_us == plan.t_valid_us;  // this one, or another that is off
    if (is_plan || fact.t_invalid_us != plan.t_valid_us) continue;
    fact.t_invalid_us.reset();
    fact.t_expired_us.reset();
    if (!only_denies && !is_same_relation(fact, winner)) {
      ends_any |= end_fact(fact, start_us, changes.now_us());
    }
    TRY(changes.put(std::move(fact)));
  }
  return ends_any;
}

Result<> write_conflict(GraphChanges& changes, const Conflict& conflict) {
  std::set<std::string> disputed;
  std::vector<pb::EdgeRecord> edges;
  for (const Uuid16& uuid : conflict.disputed_facts) {
    auto edge = TRY(changes.any_edge(uuid));
    if (edge && disputed.insert(storage::uuid_text(uuid)).second) {
      edges.push_back(*std::move(edge));
    }
  }
  if (edges.size() < 2) return {};

  const Uuid16 uuid = conflict_uuid(disputed);
  if (!TRY(changes.node(uuid))) {
    pb::NodeRecord node = changes.new_node(uuid, graph::labels::kConflict);
    pb::PList facts;
    for (const std::string& fact : disputed) {
      facts.items.push_back(pb::PValue::string_value(fact));
    }
    node.attributes.insert_or_assign("disputed_facts", pb::PValue::list_value(std::move(facts)));
    TRY(changes.put(std::move(node)));
  }
  for (pb::EdgeRecord& edge : edges) {
    edge.attributes.insert_or_assign("conflict_ref",
                                     pb::PValue::string_value(storage::uuid_text(uuid)));
    TRY(changes.put(std::move(edge)));
  }
  return {};
}

}  // namespace

Result<InvalidatedBlob> end_facts(GraphChanges& changes, const Uuid16& episode,
                                  InvalidatedBlob plan, const std::vector<FactBounds>& stated) {
  struct Ended {
    int64_t end_us = 0;
    int64_t winner_stated_us = 0;
  };
  std::map<Uuid16, Ended> ended;
  const auto end = [&](const pb::EdgeRecord& fact, const Ended& by) -> Result<> {
    for (const Uuid16& uuid :
         TRY(end_relation(changes, fact, by.end_us, by.winner_stated_us, episode))) {
      ended.emplace(uuid, by);
    }
    return {};
  };

  // What the turn itself says of the time in which its fact holds.
  const auto bounds_of = [&](const Uuid16& new_fact) {
    const size_t i =
        std::ranges::find(plan.new_edges, new_fact, &FactEdge::uuid) - plan.new_edges.begin();
    return i < stated.size() ? stated[i] : FactBounds();
  };

  for (const Contradiction& found : plan.invalidations) {
    auto fact = TRY(changes.edge(found.new_fact));
    auto other = TRY(changes.any_edge(found.candidate));
    if (!fact || !other) continue;
    const pb::EdgeRecord* decided = winner_of(*fact, *other);
    if (!decided) continue;
    pb::EdgeRecord& winner = decided == &*fact ? *fact : *other;
    pb::EdgeRecord& loser = decided == &*fact ? *other : *fact;
    const bool is_new = decided == &*fact;
    const FactBounds own = is_new ? bounds_of(found.new_fact) : FactBounds();
    // "I take 100 mg" has its start from "50 mg since March", which did hold until it was said.
    if (!own.t_valid_us && is_same_relation(winner, loser) &&
        winner.t_valid_us == loser.t_valid_us) {
      winner.t_valid_us.reset();
    }
    const int64_t start_us = winner_start_us(winner);
    Ended by{.end_us = start_us, .winner_stated_us = stated_at_us(winner)};
    bool ends_any = true;
    // A move that is put off does not begin on its old date. But "50 mg from June" holds until
    // "100 mg from September" does.
    if (loser.t_valid_us > by.winner_stated_us &&
        (loser.t_valid_us >= start_us ||
         (is_same_relation(winner, loser) && TRY(replaces_another(changes, loser))))) {
      ends_any = TRY(call_off(changes, loser, winner));
      by.end_us = std::min(std::max(start_us, by.winner_stated_us), *loser.t_valid_us);
    }
    // What gives way ends when the winner starts, so the winner needs a start.
    if (ends_any) {
      // "I am staying for good" has its end from "I am here until June".
      if (is_new && winner.t_invalid_us && !own.t_invalid_us && is_same_relation(winner, loser) &&
          winner.t_invalid_us == loser.t_invalid_us && !TRY(is_replaced(changes, winner))) {
        winner.t_invalid_us.reset();
      }
      winner.t_valid_us = start_us;
      TRY(changes.put(winner));
    }
    TRY(end(loser, by));
  }
  for (const Consequence& consequence : plan.consequences) {
    const auto cause = ended.find(consequence.ended);
    auto fact = TRY(changes.any_edge(consequence.fact));
    if (cause == ended.end() || !fact || stated_at_us(*fact) > cause->second.winner_stated_us) {
      continue;
    }
    TRY(end(*fact, Ended(cause->second)));
  }
  for (const Conflict& conflict : plan.conflicts) TRY(write_conflict(changes, conflict));
  plan.vectors.clear();
  return plan;
}

}  // namespace kelbrant::enrich
