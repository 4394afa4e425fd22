#include "enrich/stages/candidates.h"

#include <algorithm>
#include <functional>
#include <iterator>
#include <map>
#include <unordered_set>

#include <fmt/core.h>

#include "base/clock.h"
#include "base/text/text.h"
#include "base/text/utf8.h"
#include "enrich/stages/changes.h"
#include "enrich/stages/facts.h"
#include "enrich/stages/turn.h"
#include "graph/adjacency.h"
#include "graph/attributes.h"
#include "graph/builtins/names.h"
#include "graph/episode.h"
#include "graph/identity.h"
#include "graph/records.h"
#include "graph/text/fields.h"
#include "graph/text/tokenizer.h"
#include "graph/tree.h"
#include "index/text/scorer.h"
#include "index/vector/cosine.h"
#include "index/vector/query.h"
#include "index/vector/registry.h"
#include "storage/scan.h"
#include "storage/uuid.h"

namespace kelbrant::enrich {
namespace {

namespace fields = graph::fields;
using graph::Cf;
using storage::AclTag;

// An entity with more facts than this is searched through the index instead of reading them all.
constexpr size_t kMaxFactsRead = 250;

// A word in more episodes says nothing about what they have in common.
constexpr uint64_t kMaxEpisodesOfWord = 1000;
constexpr size_t kWordsOfText = 16;

bool is_entity(const pb::NodeRecord& node) {
  return std::ranges::find(node.labels, graph::labels::kEntity) != node.labels.end();
}

std::string text_attribute(const pb::NodeRecord& node, std::string_view name) {
  const std::string* const text = graph::text_at(node.attributes, name);
  return text ? *text : std::string();
}

// The words of a text that can be searched for, by their index terms.
std::map<std::string, std::string> searchable_words(std::string_view text) {
  const graph::Tokenizer tokenizer;
  std::map<std::string, std::string> words;
  for (const std::string_view word : split_words(text)) {
    // In a query, a colon would make the word the name of a field.
    if (word.contains(':')) continue;
    std::vector<std::string> terms = tokenizer.tokenize(word);
    if (terms.size() == 1) words.try_emplace(std::move(terms.front()), word);
  }
  return words;
}

}  // namespace

std::vector<std::string> resolution_scopes(std::string_view group_id, ByteView filter_snapshot) {
  std::vector<std::string> scopes{std::string(group_id)};
  const auto add = [&](std::string scope) {
    if (!scope.empty() && std::ranges::find(scopes, scope) == scopes.end()) {
      scopes.push_back(std::move(scope));
    }
  };
  const auto tag = AclTag::from_bytes(filter_snapshot);
  if (tag && tag->kind == AclTag::Kind::kContent) {
    add(fmt::format("did:kelbrant:content:{}", tag->id));
    return scopes;
  }
  const std::string names = utf8_lossy(filter_snapshot);
  for (size_t begin = 0; begin < names.size();) {
    const size_t end = std::min(names.find('\n', begin), names.size());
    add(names.substr(begin, end - begin));
    begin = end + 1;
  }
  return scopes;
}

SearchScopes::SearchScopes(const pb::EnrichCheckpoint& checkpoint)
    : groups(resolution_scopes(checkpoint.group_id, checkpoint.filter_snapshot)) {
  graph::AclFilter::Tags tags = {
      *AclTag::from_bytes(graph::record_acl_tag(checkpoint.filter_snapshot, checkpoint.group_id))};
  for (size_t i = 1; i < groups.size(); ++i) tags.push_back(AclTag::group_for(groups[i]));
  scope = graph::AclScope(std::move(tags));
}

graph::Result<std::optional<CurrentEntity>> current_entity(rivize::Txn& txn,
                                                           const graph::Store& store,
                                                           uint32_t shard, Uuid16 uuid) {
  // Merged entities can be merged again. Merges form no cycle, but attributes written by hand may.
  constexpr int kMaxMerges = 64;
  std::optional<CurrentEntity> entity;
  for (int i = 0; i < kMaxMerges; ++i) {
    auto node = TRY(graph::get_node(txn, store, shard, uuid));
    if (!node) return std::nullopt;
    // Merges stay inside a group. A link that leads out of it was written by a member, who must not
    // get at the entities of other tenants.
    if (entity &&
        (node->group_id != entity->record.group_id || node->acl_tag != entity->record.acl_tag)) {
      return entity;
    }
    entity = CurrentEntity{uuid, *std::move(node)};
    const auto next = storage::parse_uuid(text_attribute(entity->record, graph::kSupersededBy));
    if (!next) return entity;
    uuid = *next;
  }
  return std::nullopt;
}

graph::Result<std::optional<std::string>> node_name(rivize::Txn& txn, const graph::Store& store,
                                                    uint32_t shard, const Uuid16& node) {
  auto record = TRY(graph::get_node(txn, store, shard, node));
  return record ? std::optional(std::move(record->name)) : std::nullopt;
}

Candidates::Candidates(exec::Engine& engine, const pb::EnrichCheckpoint& checkpoint)
    : engine_(engine),
      scopes_(checkpoint),
      txn_(engine.store().begin()),
      now_us_(Clock::system().now_us()) {}

Result<std::vector<Uuid16>> Candidates::nearest(uint8_t vector_kind, std::span<const float> vector,
                                                const SearchLimits& limits, Admission admit) {
  std::vector<Uuid16> found;
  if (vector.empty()) return found;
  graph::Result<> outcome;
  const auto admits = [&](const Uuid16& uuid) {
    if (!outcome) return false;
    const auto answer = admit(uuid);
    if (!answer) outcome = fail(answer.error());
    return answer && *answer;
  };
  const auto hits = engine_.vector_indexes().search_filtered_by(
      vector_kind, {.vector = vector, .k = limits.count}, scopes_.scope.filter(), admits);
  TRY(std::move(outcome));
  if (!hits) return fail(EnrichError::candidate_lookup(hits.error().message()));
  for (const index::VectorHit& hit : *hits) {
    if (hit.similarity >= limits.min_similarity) found.push_back(hit.uuid);
  }
  return found;
}

Result<std::vector<Uuid16>> Candidates::matching(uint8_t field, std::string_view text, size_t count,
                                                 Admission admit) {
  std::vector<Uuid16> found;
  const auto query = index::Query::parse(text, {}, index::Query::TooLong::kIsCut);
  if (!query) return found;
  const auto admits = [&](const index::TextHit& hit) -> index::ScorerResult<bool> {
    return TRY(admit(hit.element));
  };
  const auto hits = index::search(engine_.text_index(), {.field = field,
                                                         .query = *query,
                                                         .filter = scopes_.scope.filter(),
                                                         .limit = count,
                                                         .admission = admits});
  if (!hits) return fail(EnrichError::candidate_lookup(hits.error().message()));
  for (const index::TextHit& hit : *hits) found.push_back(hit.element);
  return found;
}

Result<std::vector<EntityCandidate>> Candidates::lookup_entity_candidates(
    std::string_view name, std::span<const float> vector, const SearchLimits& limits) {
  std::vector<EntityCandidate> candidates;
  const auto add = [&](const CurrentEntity& entity) {
    if (candidates.size() == limits.count || !scopes_.admit(entity.record) ||
        std::ranges::find(candidates, entity.uuid, &EntityCandidate::uuid) != candidates.end()) {
      return;
    }
    candidates.push_back({.uuid = entity.uuid,
                          .name = entity.record.name,
                          .entity_type = text_attribute(entity.record, "entity_type"),
                          .summary = entity.record.summary});
  };
  const std::string normalized = graph::normalize_name(name);
  for (const std::string& group : scopes_.groups) {
    const auto holder =
        TRY(graph::get_unique_entity(engine_.store(), engine_.shard(), group, normalized));
    if (!holder) continue;
    const auto entity = TRY(current_entity(txn_, engine_.store(), engine_.shard(), *holder));
    if (entity) add(*entity);
  }

  const auto admit = [&](const Uuid16& uuid) -> graph::Result<bool> {
    const auto node = TRY(graph::get_node(txn_, engine_.store(), engine_.shard(), uuid));
    return node && is_entity(*node) && !graph::is_superseded(*node) && scopes_.admit(*node);
  };
  const auto by_words = TRY(matching(fields::kNodeNameAndSummary, name, limits.count, admit));
  const auto by_vector = TRY(nearest(kNameVectors, vector, limits, admit));
  // In turn, so that neither crowds the other out.
  for (size_t i = 0; i < std::max(by_words.size(), by_vector.size()); ++i) {
    for (const std::vector<Uuid16>* found : {&by_words, &by_vector}) {
      if (i >= found->size()) continue;
      auto node = TRY(graph::get_node(txn_, engine_.store(), engine_.shard(), (*found)[i]));
      if (node) add({(*found)[i], *std::move(node)});
    }
  }
  return candidates;
}

graph::Result<std::optional<pb::EdgeRecord>> Candidates::live_fact(const Uuid16& uuid) {
  auto record = TRY(graph::get_edge(txn_, engine_.store(), engine_.shard(), uuid));
  const bool is_fact = record && record->etype == graph::etypes::kRelatesTo;
  if (!is_fact || !holds_at(*record, now_us_) || !scopes_.admit(*record)) return std::nullopt;
  return record;
}

graph::Result<std::vector<Uuid16>> Candidates::facts_of(const Uuid16& entity, size_t limit) {
  std::vector<Uuid16> facts;
  for (const Cf direction : {Cf::kGOut, Cf::kGIn}) {
    const storage::Key prefix =
        graph::keys::out_prefix_etype(engine_.shard(), entity, graph::etypes::kRelatesTo);
    size_t left = limit;
    rivize::Iterator rows = storage::key_iterator(txn_, engine_.store()[direction], prefix);
    for (rows.seek_to_first(); rows.valid() && left > 0; rows.next(), --left) {
      if (const auto row = graph::keys::parse_out_key(rows.key())) facts.push_back(row->edge);
    }
    TRY(rows.status());
  }
  return facts;
}

Result<std::vector<FactCandidate>> Candidates::lookup_fact_candidates(
    const FactEdge& fact, std::span<const float> vector, const FactExclusions& excluded,
    const SearchLimits& limits) {
  const Bytes source = fact.source.to_bytes();
  const Bytes target = fact.target.to_bytes();
  const auto is_candidate = [&](const pb::EdgeRecord& record) {
    const bool shares_entity = record.src == source || record.dst == source ||
                               record.src == target || record.dst == target;
    return shares_entity && record.edge_uuid != fact.uuid.view() &&
           stated_at_us(record) <= excluded.latest_us &&
           std::ranges::find(record.episodes, excluded.episode.view()) == record.episodes.end();
  };
  const auto has_same_relation = [&](const pb::EdgeRecord& record) {
    return record.name == fact.name;
  };

  std::vector<FactCandidate> between;
  std::vector<FactCandidate> of_relation;
  std::vector<FactCandidate> others;
  // Facts with the same relation and entities end together, so the one stated last stands for all.
  const auto find_same = [](std::vector<FactCandidate>& found, const pb::EdgeRecord& record) {
    return std::ranges::find_if(found, [&](const FactCandidate& other) {
      return other.record.src == record.src && other.record.dst == record.dst &&
             other.record.name == record.name;
    });
  };
  const auto add = [&](std::vector<FactCandidate>& found, FactCandidate fact) {
    const auto same = find_same(found, fact.record);
    if (same == found.end()) {
      found.push_back(std::move(fact));
    } else if (stated_at_us(same->record) < stated_at_us(fact.record)) {
      *same = std::move(fact);
    }
  };
  std::unordered_set<Uuid16> seen;
  const auto take = [&](const Uuid16& uuid) -> graph::Result<> {
    if (!seen.insert(uuid).second) return {};
    auto record = TRY(live_fact(uuid));
    if (!record || !is_candidate(*record)) return {};
    const bool same_ends = (record->src == source && record->dst == target) ||
                           (record->src == target && record->dst == source);
    if (same_ends) {
      add(between, {uuid, *std::move(record)});
    } else if (has_same_relation(*record)) {
      add(of_relation, {uuid, *std::move(record)});
    } else {
      add(others, {uuid, *std::move(record)});
    }
    return {};
  };

  constexpr auto kFacts = graph::etypes::kRelatesTo;
  for (const auto expand : {graph::expand_out_to, graph::expand_in_from}) {
    for (const graph::Neighbor& edge : TRY(expand(txn_, engine_.store(), engine_.shard(),
                                                  fact.source, fact.target, kFacts, {}))) {
      TRY(take(edge.edge));
    }
  }
  bool has_more = false;
  for (const Uuid16& entity : {fact.source, fact.target}) {
    const std::vector<Uuid16> facts = TRY(facts_of(entity, kMaxFactsRead + 1));
    if (facts.size() <= kMaxFactsRead) {
      for (const Uuid16& uuid : facts) TRY(take(uuid));
      continue;
    }
    has_more = true;
    // Each entity on its own: the people of a town must not crowd out where one of them lived.
    const auto admit = [&](const Uuid16& uuid) -> graph::Result<bool> {
      const auto record = TRY(live_fact(uuid));
      return record && is_candidate(*record) && has_same_relation(*record) &&
             (record->src == entity.view() || record->dst == entity.view());
    };
    for (const Uuid16& uuid :
         TRY(matching(fields::kEdgeNameAndFact, fact.name, limits.count, admit))) {
      TRY(take(uuid));
    }
  }
  // The same source goes first: a person's other home matters more than the town's other people.
  std::ranges::stable_partition(of_relation,
                                [&](const auto& found) { return found.record.src == source; });

  std::vector<FactCandidate> candidates = std::move(between);
  std::ranges::move(of_relation, std::back_inserter(candidates));
  if (candidates.size() < limits.count) {
    // Of entities with few facts, the index would look through the whole group for enough of them.
    if (has_more) {
      const auto admit = [&](const Uuid16& uuid) -> graph::Result<bool> {
        const auto record = TRY(live_fact(uuid));
        return record && is_candidate(*record) &&
               find_same(candidates, *record) == candidates.end();
      };
      for (const Uuid16& uuid : TRY(nearest(kFactVectors, vector, limits, admit))) {
        auto record = TRY(live_fact(uuid));
        if (record) add(others, {uuid, *std::move(record)});
      }
    }
    std::vector<std::pair<float, FactCandidate*>> similar;
    for (FactCandidate& other : others) {
      const auto similarity = index::cosine_similarity(vector, TRY(fact_vector(other.uuid)));
      if (similarity && *similarity >= limits.min_similarity) {
        similar.emplace_back(*similarity, &other);
      }
    }
    std::ranges::stable_sort(similar, std::greater(), &std::pair<float, FactCandidate*>::first);
    for (const auto& [_, other] : similar) candidates.push_back(std::move(*other));
  }
  if (candidates.size() > limits.count) candidates.resize(limits.count);
  return candidates;
}

Result<std::vector<Uuid16>> Candidates::lookup_similar_episodes(std::string_view text,
                                                                const Uuid16& episode,
                                                                size_t count) {
  const auto words = searchable_words(truncate_source_message(text));
  std::vector<std::string> terms;
  for (const auto& [term, word] : words) terms.push_back(term);
  const auto statistics = index::filtered_corpus_contribution(
      engine_.text_index(), fields::kEpisodeContent, terms, scopes_.scope.filter());
  if (!statistics) return fail(EnrichError::candidate_lookup(statistics.error().message()));

  std::vector<std::pair<uint64_t, std::string_view>> rarest;  // by the number of their episodes
  for (const auto& [term, frequency] : statistics->dfs) {
    if (frequency > 0 && frequency <= kMaxEpisodesOfWord) rarest.emplace_back(frequency, term);
  }
  std::ranges::sort(rarest);
  if (rarest.size() > kWordsOfText) rarest.resize(kWordsOfText);
  std::string query;
  for (const auto& [frequency, term] : rarest) {
    query += words.find(std::string(term))->second;
    query += ' ';
  }

  const auto admit = [&](const Uuid16& uuid) -> graph::Result<bool> {
    if (uuid == episode) return false;
    const auto node = TRY(graph::get_node(txn_, engine_.store(), engine_.shard(), uuid));
    return node && scopes_.admit(*node);
  };
  return matching(fields::kEpisodeContent, query, count, admit);
}

Result<std::string> Candidates::name_of(const Uuid16& entity) {
  auto name = TRY(node_name(txn_, engine_.store(), engine_.shard(), entity));
  return name ? *std::move(name) : storage::uuid_text(entity);
}

Result<> Candidates::follow_merges(FactEdge& fact) {
  // The record knows best: dreams only mark duplicates, and leave their edges on them.
  if (const auto stored = TRY(this->fact(fact.uuid))) {
    fact.source = Uuid16::load(stored->src.data());
    fact.target = Uuid16::load(stored->dst.data());
    return {};
  }
  const auto source = TRY(current_entity(txn_, engine_.store(), engine_.shard(), fact.source));
  const auto target = TRY(current_entity(txn_, engine_.store(), engine_.shard(), fact.target));
  if (!source || !target) return {};
  using graph::identity::fact_edge_uuid;
  const bool is_derived = fact.uuid == fact_edge_uuid(fact.source, fact.target, fact.name);
  fact.source = source->uuid;
  fact.target = target->uuid;
  if (is_derived) fact.uuid = fact_edge_uuid(fact.source, fact.target, fact.name);
  return {};
}

Result<std::optional<pb::EdgeRecord>> Candidates::fact(const Uuid16& uuid) {
  return TRY(graph::get_edge(txn_, engine_.store(), engine_.shard(), uuid));
}

Result<std::vector<float>> Candidates::fact_vector(const Uuid16& uuid) {
  return TRY(stored_vector(txn_, engine_.store(), engine_.shard(), kFactVectors, uuid));
}

Result<std::vector<std::string>> Candidates::relation_names(std::span<const Uuid16> entities,
                                                            size_t count) {
  std::vector<std::string> names;
  // The first entities have the first say, but none fills the list alone.
  constexpr size_t kFactsOfEntity = 20;
  for (const Uuid16& entity : entities) {
    for (const Uuid16& uuid : TRY(facts_of(entity, kFactsOfEntity))) {
      if (names.size() == count) return names;
      // Facts that have ended count too: their relation may begin again.
      auto fact = TRY(graph::get_edge(txn_, engine_.store(), engine_.shard(), uuid));
      if (fact && scopes_.admit(*fact) && std::ranges::find(names, fact->name) == names.end()) {
        names.push_back(std::move(fact->name));
      }
    }
  }
  return names;
}

}  // namespace kelbrant::enrich
