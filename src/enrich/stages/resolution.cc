// To ENTITIES_RESOLVED: which of a turn's entities the graph has already.

#include <algorithm>
#include <iterator>
#include <map>
#include <optional>
#include <string>
#include <utility>

#include "base/text/text.h"
#include "enrich/stages/answers.h"
#include "enrich/stages/candidates.h"
#include "enrich/stages/stage.h"
#include "enrich/stages/turn.h"
#include "graph/attributes.h"
#include "graph/builtins/names.h"
#include "graph/records.h"
#include "graph/tree.h"

namespace kelbrant::enrich {
namespace {

constexpr Prompts kResolution{"entity_resolution", "entity_resolution_batch",
                              "entity_resolution_flush"};
constexpr size_t kMaxAliases = 64;
// Some models say of everybody that it is somebody else.
constexpr int kMaxNamesakes = 4;

bool is_same_name(std::string_view a, std::string_view b) {
  return graph::normalize_name(a) == graph::normalize_name(b);
}

// There is only one of each speaker without a name.
bool is_speaker(std::string_view name) {
  return is_same_name(name, kUser) || is_same_name(name, kAssistant);
}

Question question_about(size_t episode, const ResolutionPlanItem& item) {
  Json candidates = Json::array();
  for (const EntityCandidate& candidate : item.candidates) {
    candidates.push_back({{"number", candidates.size()},
                          {"name", candidate.name},
                          {"type", candidate.entity_type},
                          {"summary", candidate.summary}});
  }
  return {episode,
          {{"entity",
            {{"name", item.entity.name},
             {"type", item.entity.entity_type},
             {"summary", item.entity.summary}}},
           {"candidates", std::move(candidates)}}};
}

void decide(ResolutionPlanItem& item, const ResolutionAnswer& answer) {
  item.summary =
      first_characters(trim_white_space(answer.summary.value_or("")), kMaxTextCharacters);
  const auto number = answer.candidate;
  const auto known = std::ranges::count_if(item.candidates, [&](const EntityCandidate& candidate) {
    return is_same_name(candidate.name, item.entity.name);
  });
  item.is_namesake = number == ResolutionAnswer::kNamesake && known < kMaxNamesakes &&
                     !is_speaker(item.entity.name);
  if (number && *number >= 0 && std::cmp_less(*number, item.candidates.size())) {
    item.existing = item.candidates[*number].uuid;
  }
}

// Without a model only the same name is the same entity.
void decide_by_name(ResolutionPlanItem& item) {
  const auto same = std::ranges::find_if(item.candidates, [&](const EntityCandidate& candidate) {
    return is_same_name(candidate.name, item.entity.name);
  });
  if (same != item.candidates.end()) item.existing = same->uuid;
}

// Adds the entity that "I" means, or marks it if the turn names it. Documents have none.
void add_subject(ResolutionPlan& plan, const SessionContext& context, std::string_view subject) {
  if (subject.empty() || context.is_document) return;
  const auto named = std::ranges::find_if(plan.items, [&](const ResolutionPlanItem& item) {
    return is_same_name(item.entity.name, subject);
  });
  if (named != plan.items.end()) {
    named->subject = true;
  } else {
    plan.items.push_back({.entity = {.name = std::string(subject)}, .subject = true});
  }
}

SearchLimits name_limits(const StageTools& tools) {
  return {.count = tools.configuration.resolution.max_candidates,
          .min_similarity = tools.configuration.resolution.min_similarity};
}

}  // namespace

Result<std::vector<Bytes>> plan_entities_blobs_multi(const StageTools& tools, Episodes episodes) {
  using inference::PipelineRole;
  const StageProvenance resolver =
      TRY(tools.provenance(PipelineRole::kResolver, kResolution.single));

  std::vector<ResolutionPlan> plans;
  std::vector<std::string> names;
  for (const auto& [uuid, checkpoint] : episodes) {
    ResolutionPlan plan{
        .group_id = checkpoint.group_id,
        .filter_active = !checkpoint.filter_snapshot.empty(),
        .resolver = uses_provided_entities(checkpoint) ? caller_provenance() : resolver};
    auto extracted = TRY(from_blob<EntitiesExtractedBlob>(checkpoint.stage_output_blob));
    for (ExtractedEntity& entity : extracted.entities) {
      names.push_back(entity.name);
      plan.items.push_back({.entity = std::move(entity)});
    }
    plans.push_back(std::move(plan));
  }

  std::vector<inference::Embedding> vectors = TRY(tools.embed(names));
  std::vector<Question> questions;
  std::vector<ResolutionPlanItem*> asked;
  auto vector = vectors.begin();
  for (size_t i = 0; i < plans.size(); ++i) {
    Candidates graph(tools.engine, episodes[i].second);
    const bool is_provided = uses_provided_entities(episodes[i].second);
    for (ResolutionPlanItem& item : plans[i].items) {
      item.vector.values = std::move(*vector++);
      // Whoever has read the turn knows it best.
      if (item.entity.known) {
        item.existing = item.entity.known;
        continue;
      }
      item.candidates = TRY(
          graph.lookup_entity_candidates(item.entity.name, item.vector.values, name_limits(tools)));
      if (is_provided) {
        decide_by_name(item);
      } else if (!item.candidates.empty()) {
        questions.push_back(question_about(i, item));
        asked.push_back(&item);
      }
    }
  }
  const auto answers = TRY(
      tools.asker(PipelineRole::kResolver, resolver).ask<ResolutionAnswer>(kResolution, questions));
  for (size_t i = 0; i < answers.size(); ++i) decide(*asked[i], answers[i]);

  std::vector<Bytes> outputs;
  for (size_t i = 0; i < plans.size(); ++i) {
    const pb::EnrichCheckpoint& checkpoint = episodes[i].second;
    const std::string_view subject = subject_name(tools.configuration);
    if (!subject.empty() && !uses_provided_entities(checkpoint)) {
      add_subject(
          plans[i],
          TRY(gather_session_context(tools.engine.store(), tools.engine.shard(), checkpoint, 0)),
          subject);
    }
    outputs.push_back(to_blob(plans[i]));
  }
  return outputs;
}

Result<bool> plan_candidates_stale(const StageTools& tools, const Episode& episode,
                                   const ResolutionPlan& plan) {
  Candidates graph(tools.engine, episode.second);
  for (const ResolutionPlanItem& item : plan.items) {
    if (item.existing || item.subject) continue;
    for (const EntityCandidate& found : TRY(graph.lookup_entity_candidates(
             item.entity.name, item.vector.values, name_limits(tools)))) {
      // An entity that has taken the same name meanwhile does not matter here: the commit finds it.
      if (!item.is_namesake && is_same_name(found.name, item.entity.name)) continue;
      if (std::ranges::find(item.candidates, found.uuid, &EntityCandidate::uuid) ==
          item.candidates.end()) {
        return true;
      }
    }
  }
  return false;
}

// --- Inside the write gate ---

namespace {

const pb::PList* aliases_of(const pb::NodeRecord& entity) {
  const pb::PValue* stored = entity.attributes.get(graph::kAliases);
  return stored ? stored->kind.list_value() : nullptr;
}

// "Ada" is also what Ada Lovelace is called.
bool is_part_of_name(std::string_view part, std::string_view name) {
  const auto between_blanks = [](std::string_view text) {
    return ' ' + graph::normalize_name(text) + ' ';
  };
  return between_blanks(name).contains(between_blanks(part));
}

bool is_called(const pb::NodeRecord& entity, std::string_view name) {
  const pb::PList* aliases = aliases_of(entity);
  return is_part_of_name(name, entity.name) ||
         (aliases && std::ranges::any_of(aliases->items, [&](const pb::PValue& alias) {
            const std::string* text = alias.kind.string_value();
            return text && is_same_name(*text, name);
          }));
}

void add_alias(pb::NodeRecord& entity, const std::string& name) {
  if (is_same_name(name, entity.name)) return;
  const pb::PList* list = aliases_of(entity);
  pb::PList aliases = list ? *list : pb::PList{};
  const pb::PValue alias = pb::PValue::string_value(name);
  if (aliases.items.size() >= kMaxAliases ||
      std::ranges::find(aliases.items, alias) != aliases.items.end()) {
    return;
  }
  aliases.items.push_back(alias);
  entity.attributes.insert_or_assign(graph::kAliases, pb::PValue::list_value(std::move(aliases)));
}

bool is_namesake_of(const ResolutionPlanItem& item, const Uuid16& holder) {
  return item.is_namesake && std::ranges::find(item.candidates, holder, &EntityCandidate::uuid) !=
                                 item.candidates.end();
}

class EntityWriter {
 public:
  EntityWriter(exec::GraphChanges& changes, const Uuid16& episode)
      : changes_(changes), episode_(episode) {}

  Result<> write(const ResolutionPlanItem& item) {
    const std::string normalized = graph::normalize_name(item.entity.name);
    std::optional<CurrentEntity> entity;
    std::optional<Uuid16> elsewhere;  // the same in another scope
    std::string_view summary = item.summary;
    if (item.existing) {
      auto match = TRY(current(*item.existing));
      if (match && changes_.owns(match->record)) {
        entity = std::move(match);
        // One that came from another group has left its name there.
        if (is_same_name(entity->record.name, item.entity.name) && !TRY(holder_of(normalized))) {
          claim(normalized, entity->uuid);
        }
      } else if (match) {
        elsewhere = match->uuid;
      } else {
        // It was deleted, and so was what its summary said.
        summary = {};
      }
    }
    // Somebody may have taken the name while the models were asked, or they could not tell.
    if (!entity) {
      entity = TRY(holder_of(normalized));
      // A group that is called like a document's scope shares its names, but not its entities.
      const bool is_other =
          entity && (!changes_.owns(entity->record) || is_namesake_of(item, entity->uuid));
      if (!entity || is_other) entity = TRY(make(normalized, item, !is_other));
      // The new summary was made without what this one says.
      if (!entity->record.summary.empty()) summary = {};
    }
    if (summary.empty() && entity->record.summary.empty()) summary = item.entity.summary;
    if (!summary.empty()) entity->record.summary = summary;
    if (!item.entity.entity_type.empty() && !entity->record.attributes.contains("entity_type")) {
      entity->record.attributes.insert_or_assign("entity_type",
                                                 pb::PValue::string_value(item.entity.entity_type));
    }
    add_alias(entity->record, item.entity.name);
    TRY(changes_.put(std::move(entity->record)));

    TRY(changes_.put_link("kelbrant.enrich.mentions.v1", graph::etypes::kMentions, episode_,
                          entity->uuid));
    if (elsewhere) {
      TRY(changes_.put_link("kelbrant.enrich.same_as.v1", changes_.etype_id(graph::etypes::kSameAs),
                            entity->uuid, *elsewhere));
    }
    note(entity->uuid, item);
    return {};
  }

  EntitiesResolvedBlob take() && { return std::move(resolved_); }

 private:
  // The current entity, with the changes of this batch applied.
  Result<std::optional<CurrentEntity>> current(const Uuid16& uuid) {
    if (const auto changed = TRY(changes_.any_node(uuid));
        changed && !graph::is_superseded(*changed)) {
      return CurrentEntity{uuid, *changed};
    }
    auto entity = TRY(current_entity(changes_.at(), uuid));
    if (entity) {
      if (auto changed = TRY(changes_.any_node(entity->uuid))) entity->record = *std::move(changed);
    }
    return entity;
  }

  Result<std::optional<CurrentEntity>> holder_of(const std::string& normalized) {
    const auto claimed = claims_.find(normalized);
    const auto holder = claimed != claims_.end()
                            ? std::optional(claimed->second)
                            : TRY(graph::get_unique_entity(changes_.at().store, changes_.at().shard,
                                                           changes_.group_id(), normalized));
    if (!holder) return std::nullopt;
    // One that was renamed leaves its old name to others, and so does one that moved to another
    // group.
    const auto record = TRY(changes_.any_node(*holder));
    if (!record || record->group_id != changes_.group_id() ||
        !(is_speaker(normalized) || is_called(*record, normalized))) {
      return std::nullopt;
    }
    return current(*holder);
  }

  void claim(const std::string& normalized, const Uuid16& entity) {
    changes_.claim_name(normalized, entity);
    claims_[normalized] = entity;
  }

  Result<CurrentEntity> make(const std::string& normalized, const ResolutionPlanItem& item,
                             bool claims_name) {
    const Uuid16 uuid = derived_uuid(episode_, "entity:" + normalized);
    // The entity exists if this stage has run before and the claim to the name was lost.
    auto entity = TRY(current(uuid));
    if (!entity || !changes_.owns(entity->record)) {
      entity = CurrentEntity{uuid, changes_.new_node(uuid, graph::labels::kEntity)};
      entity->record.name = item.entity.name;
    }
    if (claims_name) claim(normalized, entity->uuid);
    return *std::move(entity);
  }

  void note(const Uuid16& uuid, const ResolutionPlanItem& item) {
    std::vector<ResolvedEntity>& entities = resolved_.resolved_entities;
    const auto known = std::ranges::find(entities, uuid, &ResolvedEntity::uuid);
    if (known == entities.end()) {
      entities.push_back({.uuid = uuid,
                          .name = item.entity.name,
                          .entity_type = item.entity.entity_type,
                          .subject = item.subject,
                          .windows = item.entity.windows});
      return;
    }
    known->subject |= item.subject;
    // An entity without windows belongs to all of them.
    if (item.entity.windows.empty()) known->windows.clear();
    if (known->windows.empty()) return;
    std::ranges::copy(item.entity.windows, std::back_inserter(known->windows));
  }

  exec::GraphChanges& changes_;
  const Uuid16& episode_;
  std::map<std::string, Uuid16> claims_;
  EntitiesResolvedBlob resolved_;
};

}  // namespace

Result<EntitiesResolvedBlob> write_entities(exec::GraphChanges& changes, const Uuid16& episode,
                                            const ResolutionPlan& plan) {
  EntityWriter writer(changes, episode);
  for (const ResolutionPlanItem& item : plan.items) TRY(writer.write(item));
  return std::move(writer).take();
}

}  // namespace kelbrant::enrich
