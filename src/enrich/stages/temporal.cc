// To TEMPORAL_EXTRACTED: since when and until when the facts of a turn hold. With that they become
// edges of the graph, so that no fact is ever seen without its bounds.

#include <algorithm>
#include <set>
#include <utility>

#include "base/log.h"
#include "base/text/event_time.h"
#include "enrich/stages/answers.h"
#include "enrich/stages/candidates.h"
#include "enrich/stages/facts.h"
#include "enrich/stages/stage.h"
#include "enrich/stages/turn.h"
#include "graph/builtins/names.h"
#include "graph/identity.h"

namespace kelbrant::enrich {
namespace {

constexpr Prompts kTimes{"temporal_extraction", "temporal_extraction_batch",
                         "temporal_extraction_flush"};

std::optional<EventTime> resolve(const std::optional<std::string>& phrase, int64_t reference_us) {
  return phrase ? resolve_event_time(*phrase, reference_us) : std::nullopt;
}

// The day, month or year that is named as its end still belongs to a fact. Only "from 2019 to
// 2020", said afterwards, leaves out 2020. What was said during that time is about the part that
// had passed.
int64_t end_of(const EventTime& to, const std::optional<EventTime>& from, int64_t reference_us) {
  constexpr int64_t kDayUs = 86'400'000'000;
  const int64_t from_us = from ? from->at_us : to.at_us;
  if (to.at_us == to.last_us || from_us > to.last_us) return to.at_us;
  const int64_t end_us = to.last_us + 1;
  if (to.at_us > reference_us || (from && from_us >= reference_us)) return end_us;
  const bool is_day = to.last_us - to.at_us < kDayUs;
  return is_day || from_us >= to.at_us ? std::min(end_us, reference_us) : to.at_us;
}

FactBounds bounds_of(const TimesAnswer& answer, int64_t reference_us) {
  const auto from = resolve(answer.valid_from, reference_us);
  const auto to = resolve(answer.valid_to, reference_us);
  FactBounds bounds;
  if (from) bounds.t_valid_us = from->at_us;
  if (to) bounds.t_invalid_us = end_of(*to, from, reference_us);
  if (bounds.t_valid_us && bounds.t_invalid_us && *bounds.t_invalid_us < *bounds.t_valid_us) {
    log_line(
        "enrichment temporal: rejecting inverted t_invalid_us ({}) before t_valid_us ({}) with "
        "fail-closed marker",
        *bounds.t_invalid_us, *bounds.t_valid_us);
    bounds.t_invalid_us = kFailClosedEnd;
  }
  return bounds;
}

// Stores the fact. If the graph has it already, `fact` takes over the uuid and words of that one.
Result<> write_fact(GraphChanges& changes, FactEdge& fact, const Statement& statement,
                    const std::set<Uuid16>& told) {
  std::vector<pb::EdgeRecord> known = TRY(changes.facts_of(fact.source, fact.target, fact.name));
  if (pb::EdgeRecord* restated = find_restated(known, statement, told)) {
    fact.uuid = Uuid16::load(restated->edge_uuid.data());
    fact.fact = restated->fact;
    const FactBounds& bounds = statement.bounds;
    const bool was_new = told.contains(fact.uuid) && restated->episodes.size() == 1;
    if (was_new && (bounds.t_valid_us || bounds.t_invalid_us)) {
      // The turn says it twice, and corrects itself.
      restated->t_valid_us = bounds.t_valid_us;
      restated->t_invalid_us = bounds.t_invalid_us;
      TRY(changes.put(*restated));
      return {};
    }
    const std::optional<int64_t> end_us = restate(*restated, statement);
    TRY(changes.put(*restated));
    if (end_us) {
      TRY(end_relation(changes, *restated, *end_us, statement.said_at_us, statement.episode));
    }
    return {};
  }
  // If somebody has corrected the relation of a fact, that still has the uuid of the old one.
  const Uuid16 first = graph::identity::fact_edge_uuid(fact.source, fact.target, fact.name);
  const auto stored = TRY(changes.edge(first));
  if (stored && stored->name != fact.name &&
      std::ranges::count(stored->episodes, statement.episode.view())) {
    fact.uuid = first;
    fact.name = stored->name;
    fact.fact = stored->fact;
    return {};
  }
  for (pb::EdgeRecord& earlier : known) {
    if (take_start(earlier, statement.bounds, stated_at_us(earlier))) TRY(changes.put(earlier));
  }
  fact.uuid = known.empty() && !stored ? first : retold_fact_uuid(statement.episode, fact);
  pb::EdgeRecord edge =
      changes.new_edge(fact.uuid, graph::etypes::kRelatesTo, fact.source, fact.target);
  const FactBounds bounds = bounds_of_new(statement, known);
  edge.name = fact.name;
  edge.fact = fact.fact;
  edge.t_valid_us = bounds.t_valid_us;
  edge.t_invalid_us = bounds.t_invalid_us;
  edge.episodes = {statement.episode.to_bytes()};
  set_stated_at(edge, statement.said_at_us);
  TRY(changes.put(edge));
  // "I work at Acme, but I leave on 31 March" ends both facts then, and all that was known before.
  // But "this week I work from home" begins and ends within what is known.
  const auto& [start_us, end_us] = statement.bounds;
  if (!start_us && end_us > statement.said_at_us) {
    TRY(end_relation(changes, edge, *end_us, statement.said_at_us, Uuid16()));
  }
  return {};
}

}  // namespace

Result<std::vector<Bytes>> plan_temporal_blobs_multi(const StageTools& tools, Episodes episodes) {
  using inference::PipelineRole;
  const StageProvenance extractor = TRY(tools.provenance(PipelineRole::kTemporal, kTimes.single));

  std::vector<TemporalExtractedBlob> outputs;
  std::vector<Question> questions;
  for (const auto& [uuid, checkpoint] : episodes) {
    auto deduped = TRY(from_blob<FactsExtractedBlob>(checkpoint.stage_output_blob));
    const SessionContext context =
        TRY(gather_session_context(tools.engine.store(), tools.engine.shard(), checkpoint,
                                   tools.configuration.temporal.earlier_turns));
    Candidates graph(tools.engine, checkpoint);
    const auto windows = windows_of(context.text);
    for (const FactEdge& fact : deduped.facts) {
      const std::string_view window =
          fact.window < windows.size() ? windows[fact.window] : windows.front();
      auto source = TRY(graph.name_of(fact.source));
      auto target = TRY(graph.name_of(fact.target));
      questions.push_back({outputs.size(),
                           {{"turn", context.context(window, subject_name(tools.configuration))},
                            {"fact",
                             {{"name", fact.name},
                              {"fact", fact.fact},
                              {"source_entity", std::move(source)},
                              {"target_entity", std::move(target)}}}}});
    }
    outputs.push_back({.edges = std::move(deduped.facts),
                       .reference_us = context.reference_us,
                       .resolved_entities = std::move(deduped.resolved_entities),
                       .extractor = extractor});
  }

  const auto answers =
      TRY(tools.asker(PipelineRole::kTemporal, extractor).ask<TimesAnswer>(kTimes, questions));
  for (size_t i = 0; i < answers.size(); ++i) {
    TemporalExtractedBlob& output = outputs[questions[i].episode];
    output.temporal.push_back(bounds_of(answers[i], output.reference_us));
  }
  std::vector<Bytes> blobs;
  for (const TemporalExtractedBlob& output : outputs) blobs.push_back(to_blob(output));
  return blobs;
}

Result<TemporalExtractedBlob> write_facts(GraphChanges& changes, const Uuid16& episode,
                                          TemporalExtractedBlob extracted) {
  if (extracted.temporal.size() != extracted.edges.size()) {
    return fail(EnrichError::stage_context("facts and their bounds do not match"));
  }
  TemporalExtractedBlob written = extracted;
  written.edges.clear();
  written.temporal.clear();
  std::set<Uuid16> told;
  for (size_t i = 0; i < extracted.edges.size(); ++i) {
    FactEdge& fact = extracted.edges[i];
    const FactBounds& bounds = extracted.temporal[i];
    // Its entities may have been merged or deleted since the fact got its uuid.
    const auto source =
        TRY(current_entity(changes.txn(), changes.store(), changes.shard(), fact.source));
    const auto target =
        TRY(current_entity(changes.txn(), changes.store(), changes.shard(), fact.target));
    if (!source || !target || source->uuid == target->uuid) continue;
    fact.source = source->uuid;
    fact.target = target->uuid;
    std::string known_words = fact.name + ' ' + source->record.name + ' ' + target->record.name;
    std::ranges::replace(known_words, '_', ' ');
    TRY(write_fact(changes, fact,
                   Statement(episode, fact.fact, known_words, bounds, extracted.reference_us),
                   told));
    if (!told.insert(fact.uuid).second) continue;
    written.edges.push_back(std::move(fact));
    written.temporal.push_back(bounds);
  }
  return written;
}

}  // namespace kelbrant::enrich
