#include "enrich/stages/triggers.h"

#include <utility>

#include "base/log.h"
#include "exec/write/changes.h"
#include "graph/attributes.h"
#include "graph/records.h"
#include "storage/uuid.h"

namespace kelbrant::enrich {

Result<std::vector<TriggerCandidate>> extract_trigger_candidates(const graph::Store& store,
                                                                 uint32_t shard,
                                                                 const pb::EffectsBatch& batch) {
  std::vector<TriggerCandidate> candidates;
  rivize::Txn txn = store.begin();
  for (const pb::Effect& effect : batch.effects) {
    if (const auto* vector = effect.op.set_vector();
        vector && vector->vkind == graph::kNameVectors) {
      const auto uuid = graph::Uuid16::from_bytes(vector->uuid);
      if (!uuid) continue;
      const auto node = TRY(graph::get_node({txn, store, shard}, *uuid));
      candidates.push_back({.access = node ? graph::RecordAccess::of(*node) : graph::RecordAccess{},
                            .embedding = vector->values,
                            .element = *uuid});
    }
    const auto* node = effect.op.put_node();
    const pb::PValue* disputed = node ? node->attributes.get(graph::kDisputedFacts) : nullptr;
    const pb::PList* facts = disputed ? disputed->kind.list_value() : nullptr;
    if (!facts) continue;
    for (const pb::PValue& fact : facts->items) {
      const std::string* text = fact.kind.string_value();
      const auto uuid = text ? storage::parse_uuid(*text) : std::nullopt;
      if (!uuid) continue;
      // Scripts may write this attribute too, and name facts of other tenants in it. So each
      // candidate has the access of the fact itself.
      const auto edge = TRY(graph::get_edge({txn, store, shard}, *uuid));
      auto embedding = TRY(exec::stored_vector({txn, store, shard}, graph::kFactVectors, *uuid));
      if (!edge || embedding.empty()) continue;
      candidates.push_back({.access = graph::RecordAccess::of(*edge),
                            .embedding = std::move(embedding),
                            .element = *uuid,
                            .immediate = true});
    }
  }
  return candidates;
}

void signal_triggers(TriggerCandidateSink& sink, const graph::Store& store, uint32_t shard,
                     const pb::EffectsBatch& batch) {
  auto candidates = extract_trigger_candidates(store, shard, batch);
  if (!candidates) {
    log_line("WARN: triggers do not hear of a batch: {}", candidates.error().message());
    return;
  }
  for (TriggerCandidate& candidate : *candidates) sink.signal(std::move(candidate));
}

}  // namespace kelbrant::enrich
