// Finds what the graph already has that a turn may be about. The indexes search the episode's own
// scopes only, so that other tenants neither show up nor crowd anything out.

#pragma once

#include <cstddef>
#include <cstdint>
#include <limits>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/function_ref.h"
#include "enrich/error.h"
#include "enrich/stages/outputs.h"
#include "exec/engine.h"
#include "graph/acl.h"
#include "wire/pb/records.h"

namespace kelbrant::enrich {

// The groups in which an episode's entities may be found, its own first.
std::vector<std::string> resolution_scopes(std::string_view group_id, ByteView filter_snapshot);

// The resolution scopes with their access tags. A record must match a group and a tag: a client
// could name its group like a document's scope.
struct SearchScopes {
  explicit SearchScopes(const pb::EnrichCheckpoint& checkpoint);

  template <typename Record>
  bool admit(const Record& record) const {
    return std::ranges::find(groups, record.group_id) != groups.end() && scope.admits(record);
  }

  std::vector<std::string> groups;
  graph::AclScope scope;
};

// The entity that a uuid stands for today, after all merges. Nothing if it is gone.
struct CurrentEntity {
  Uuid16 uuid;
  pb::NodeRecord record;
};
Result<std::optional<CurrentEntity>> current_entity(const graph::ShardView& at, Uuid16 uuid);

// Nothing if the node is gone.
Result<std::optional<std::string>> node_name(const graph::ShardView& at, const Uuid16& node);

struct SearchLimits {
  size_t count = 8;
  float min_similarity = 0.5F;  // of vectors
  int64_t created_since_us = 0;
};

// How many facts about the same two entities, or of the same relation, one question can hold, and
// how many that begin only later.
inline constexpr size_t kMostOfOneKind = 16;

// A turn may say very much about the same two entities, and each record can have a megabyte. So all
// that it says of them shares the records. Null if the fact is gone.
using SharedFact = std::shared_ptr<const pb::EdgeRecord>;

// Known facts by how much a new one may mean for them.
struct RelatedFacts {
  std::vector<SharedFact> nearest;  // as many as one question can hold
  size_t close = 0;                 // the first of them, without what only shares an entity
  std::vector<SharedFact> others;   // that hold, about the same as the first of them
  // Of the nearest those that held at the time but have ended, and when, or that never held.
  std::vector<std::pair<SharedFact, int64_t>> ended;
};

// Reads records as they were when this was made. One thread uses it.
class Candidates {
 public:
  Candidates(exec::Engine& engine, const pb::EnrichCheckpoint& checkpoint);

  // The entity that holds the name, others of that name, and then in turn those in whose summary it
  // stands, those with a similar name, and those that are described much like this one.
  Result<std::vector<EntityCandidate>> lookup_entity_candidates(const ExtractedEntity& heard,
                                                                std::span<const float> vector,
                                                                const SearchLimits& limits);

  // Whom and what a text may speak of: those who speak, those whom it names, and then in turn those
  // of whom its words remind, those of whom the last turns spoke, people who are called or
  // described by a speaker's name, and those about whom and one of these most is known. Their
  // summaries are short.
  Result<std::vector<EntityCandidate>> known_around(std::string_view text,
                                                    std::span<const std::string> speakers,
                                                    std::span<const Uuid16> earlier_episodes);

  // The facts between the same two entities, whichever way round, then those with the same relation
  // and source, then a few that share neither but are near in meaning, then the `count` that are
  // nearest in meaning of those that share the source, and of those that share the target. Those
  // come first that hold at a time, and then the nearest to it.
  // `admits` is told whether a fact is one of the first.
  Result<RelatedFacts> related_facts(
      const pb::EdgeRecord& fact, int64_t at_us, std::span<const float> vector, size_t count,
      FunctionRef<bool(const pb::EdgeRecord& known, bool is_about_same)> admits);

  // The episodes that share the text's rarest words, the most similar first.
  Result<std::vector<Uuid16>> lookup_similar_episodes(std::string_view text, const Uuid16& episode,
                                                      size_t count);

  // Whom the uuid stands for today, if these scopes may see it.
  Result<std::optional<CurrentEntity>> entity(const Uuid16& uuid);
  // The entity's name, or its uuid if it has none any more.
  Result<std::string> name_of(const Uuid16& entity);
  Result<SharedFact> fact(const Uuid16& uuid);
  Result<std::vector<float>> fact_vector(const Uuid16& uuid);

  // The sentences about these entities that hold at a time and are most like a text that names
  // them, which may change a part of what they say.
  Result<std::vector<std::string>> sentences_like(std::string_view text,
                                                  std::span<const Uuid16> entities, int64_t at_us,
                                                  size_t count);

  // Relations that facts about these entities have, each once.
  Result<std::vector<std::string>> relation_names(std::span<const Uuid16> entities, size_t count);

 private:
  // Whether it is the record of a fact, not of an earlier period, that these scopes may see.
  bool is_fact(const pb::EdgeRecord& record) const;

  // The first edges of a list, whose keys end with them.
  Result<std::vector<Uuid16>> edges_in(graph::Cf list, ByteView prefix, size_t limit);
  Result<std::vector<Uuid16>> facts_from(const Uuid16& source, const Uuid16& target);
  // Those that have no end, and the nearest that have ended before and after the time.
  Result<std::vector<Uuid16>> facts_of_relation(const Uuid16& source, std::string_view relation,
                                                int64_t at_us);
  // The first facts of an entity in the order of its rows. `limit` counts for each direction.
  Result<std::vector<Uuid16>> facts_of(const Uuid16& entity, size_t limit);

  // What the indexes find, best first. `admit` is asked about each hit that would be among them.
  using Admission = FunctionRef<Result<bool>(const Uuid16&)>;
  Result<std::vector<Uuid16>> nearest(uint8_t vector_kind, std::span<const float> vector,
                                      const SearchLimits& limits, Admission admit);
  // Whom the text names, and of whom its words remind otherwise.
  struct LikeText {
    std::vector<Uuid16> named, others;
  };
  Result<LikeText> entities_like(std::string_view text, Admission admit);
  Result<std::vector<Uuid16>> matching(uint8_t field, std::string_view text, size_t count,
                                       Admission admit);

  // The searchable words of a text that some elements of a field have, but not too many of all, by
  // their index terms. The rarest come first.
  using Word = std::pair<std::string, std::string>;
  Result<std::vector<Word>> rarest_words(
      uint8_t field, std::string_view text,
      FunctionRef<bool(uint64_t frequency, uint64_t elements)> is_rare);
  Result<std::vector<Uuid16>> described_alike(std::string_view description, Admission admit);

  exec::Engine& engine_;
  const SearchScopes scopes_;
  rivize::Txn txn_;
  std::map<Uuid16, std::weak_ptr<const pb::EdgeRecord>> facts_;  // that somebody may hold
};

}  // namespace kelbrant::enrich
