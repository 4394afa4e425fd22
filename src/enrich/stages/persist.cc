// To COMMITTED: the vectors by which searches find what the turn is about.

#include <algorithm>
#include <unordered_set>
#include <utility>

#include "base/log.h"
#include "enrich/stages/candidates.h"
#include "enrich/stages/stage.h"
#include "graph/attributes.h"
#include "raft/config.h"

namespace kelbrant::enrich {
namespace {

// An element and the text that stands for it.
struct Embedded {
  Uuid16 uuid;
  std::string text;
};

// The entities of an episode by their names in the graph, each once.
Result<std::vector<Embedded>> names_of(const StageTools& tools, const InvalidatedBlob& output) {
  const graph::Store& store = tools.engine.store();
  rivize::Txn txn = store.begin();
  std::vector<Embedded> names;
  std::unordered_set<Uuid16> seen;
  const auto add = [&](const Uuid16& uuid, std::string_view own_name) -> Result<> {
    if (!seen.insert(uuid).second) return {};
    std::string name =
        TRY(node_name(txn, store, tools.engine.shard(), uuid)).value_or(std::string(own_name));
    if (name.empty()) name = own_name;
    if (!name.empty()) names.push_back({uuid, std::move(name)});
    return {};
  };
  for (const ResolvedEntity& entity : output.resolved_entities) TRY(add(entity.uuid, entity.name));
  for (const FactEdge& fact : output.new_edges) {
    TRY(add(fact.source, ""));
    TRY(add(fact.target, ""));
  }
  return names;
}

// All vectors have to fit into one batch: keeps as many as take half of its maximum size.
void keep_what_fits(PersistPlan& plan, const Uuid16& episode) {
  const size_t wanted = plan.facts.size() + plan.names.size();
  size_t left = raft::max_raft_message_bytes() / 2;
  for (std::vector<ElementVector>* vectors : {&plan.facts, &plan.names}) {
    const auto end = std::ranges::find_if(*vectors, [&](const ElementVector& element) {
      constexpr size_t kUuidAndLengths = 32;
      const size_t size = element.vector.values.size() * sizeof(float) + kUuidAndLengths;
      const bool fits = size <= left;
      left -= fits ? size : left;
      return !fits;
    });
    vectors->erase(end, vectors->end());
  }
  const size_t kept = plan.facts.size() + plan.names.size();
  if (kept < wanted) {
    log_line("WARN: enrichment: episode {} has {} vectors, of which {} are kept",
             storage::uuid_text(episode), wanted, kept);
  }
}

}  // namespace

Result<std::vector<Bytes>> plan_vectors(const StageTools& tools, Episodes episodes) {
  const uint64_t version = tools.roles.version();
  const StageProvenance embedder = TRY(tools.provenance(inference::PipelineRole::kEmbedder));
  std::vector<PersistPlan> plans;
  std::vector<std::string> texts;  // in the order of the plans: their facts, then their names
  for (const auto& [uuid, checkpoint] : episodes) {
    auto output = TRY(from_blob<InvalidatedBlob>(checkpoint.stage_output_blob));
    Candidates graph(tools.engine, checkpoint);
    PersistPlan plan{.embedder = embedder};
    for (FactEdge& fact : output.new_edges) {
      TRY(graph.follow(fact, uuid));
      plan.facts.push_back({.uuid = fact.uuid});
      texts.push_back(fact.fact);
    }
    for (Embedded& name : TRY(names_of(tools, output))) {
      plan.names.push_back({.uuid = name.uuid});
      texts.push_back(std::move(name.text));
    }
    plans.push_back(std::move(plan));
  }

  std::vector<inference::Embedding> vectors = TRY(tools.embed(texts));
  // These may be of an embedder that was replaced meanwhile, and nobody would renew them if all
  // others have been renewed already.
  if (tools.roles.version() != version) return plan_vectors(tools, episodes);
  auto vector = vectors.begin();
  std::vector<Bytes> outputs;
  for (size_t i = 0; i < plans.size(); ++i) {
    for (std::vector<ElementVector>* elements : {&plans[i].facts, &plans[i].names}) {
      for (ElementVector& element : *elements) element.vector.values = std::move(*vector++);
    }
    keep_what_fits(plans[i], episodes[i].first);
    outputs.push_back(to_blob(plans[i]));
  }
  return outputs;
}

Result<PersistPlan> write_vectors(GraphChanges& changes, PersistPlan plan) {
  for (const ElementVector& fact : plan.facts) {
    if (!TRY(changes.edge(fact.uuid))) continue;
    TRY(changes.put_vector(kFactVectors, fact.uuid, fact.vector.values));
  }
  for (const ElementVector& name : plan.names) {
    const auto node = TRY(changes.node(name.uuid));
    if (!node || graph::is_superseded(*node)) continue;
    TRY(changes.put_vector(kNameVectors, name.uuid, name.vector.values));
  }
  plan.facts.clear();
  plan.names.clear();
  return plan;
}

}  // namespace kelbrant::enrich
