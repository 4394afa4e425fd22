// Merges duplicate entities into one. The state machine does it, and checks everything again
// (graph/apply/merge.h). But it skips nodes that are already marked as merged, takes over only a
// loser's name, not its aliases, and makes one fact of what both are told of one relation, even if
// only one has ended or they say different things. So the batch made here also unmarks such nodes,
// adds the aliases, ends such facts or keeps them apart.

#include <algorithm>
#include <iterator>
#include <limits>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <tuple>
#include <utility>
#include <vector>

#include <fmt/core.h>

#include "base/clock.h"
#include "base/text/text.h"
#include "enrich/stages/facts.h"
#include "graph/apply/merge.h"
#include "graph/attributes.h"
#include "graph/conflicts.h"
#include "graph/identity.h"
#include "graph/records.h"
#include "service/group_call.h"
#include "service/methods.h"
#include "storage/scan.h"
#include "storage/uuid.h"
#include "wire/pb/admin.h"

namespace kelbrant::service {
namespace {

using graph::Uuid16;
using graph::identity::fact_edge_uuid;
using storage::uuid_text;

// What a node has been merged into, as a client should read it.
std::optional<std::string> superseded_by(const pb::NodeRecord& node) {
  if (!graph::is_superseded(node)) return std::nullopt;
  const std::string* const text = graph::text_at(node.attributes, graph::kSupersededBy);
  if (!text) return "";
  const std::optional<Uuid16> uuid = storage::parse_uuid(*text);
  return uuid ? uuid_text(*uuid) : *text;
}

struct Merge {
  std::string group_id;
  Uuid16 winner;
  std::set<Uuid16> losers;
};

edge::Result<Merge> parse(const pb::MergeEntitiesRequest& request) {
  TRY(require(!request.group_id.empty(),
              "group_id is required: a merge is scoped to exactly one group"));
  const std::optional<Uuid16> winner = storage::parse_uuid(request.winner_uuid);
  TRY(require(winner.has_value(),
              fmt::format("winner_uuid {} is not a valid uuid", quoted_text(request.winner_uuid))));
  TRY(require(!request.loser_uuids.empty(),
              "loser_uuids is required: name at least one entity to fold into the winner"));
  Merge merge{.group_id = request.group_id, .winner = *winner};
  for (const std::string& text : request.loser_uuids) {
    const std::optional<Uuid16> loser = storage::parse_uuid(text);
    TRY(require(loser.has_value(),
                fmt::format("loser uuid {} is not a valid uuid", quoted_text(text))));
    TRY(require(loser != winner,
                fmt::format("the winner {} also appears in loser_uuids; a merge cannot fold an "
                            "entity into itself",
                            request.winner_uuid)));
    merge.losers.insert(*loser);
  }
  return merge;
}

// What a merge would change, according to one snapshot of the shard.
class Plan {
 public:
  // Fills in the names, the losers and what would move.
  static edge::Result<Plan> make(exec::Engine& engine, rivize::Txn txn, const Merge& merge,
                                 pb::MergeEntitiesResponse& reply) {
    Plan plan(engine, std::move(txn), merge);
    TRY(plan.describe_all(reply));
    return plan;
  }

  std::vector<pb::Effect> effects(std::string reason) && {
    pb::MergeEntities effect{.group_id = merge_.group_id,
                             .winner_uuid = merge_.winner.to_bytes(),
                             .reason = std::move(reason)};
    for (const Uuid16& loser : merge_.losers) effect.loser_uuids.push_back(loser.to_bytes());
    before_.push_back(pb::Effect::merge_entities(std::move(effect)));
    std::ranges::move(after_, std::back_inserter(before_));
    return std::move(before_);
  }

 private:
  Plan(exec::Engine& engine, rivize::Txn txn, const Merge& merge)
      : engine_(engine), txn_(std::move(txn)), merge_(merge) {}

  edge::Result<> describe_all(pb::MergeEntitiesResponse& reply) {
    const std::string winner_text = uuid_text(merge_.winner);
    auto winner = TRY(in_context("reading the winner entity failed", find(merge_.winner)));
    if (!winner) {
      return fail(
          edge::not_found(fmt::format("winner {} names no node on the shard that owns "
                                      "group {}",
                                      winner_text, merge_.group_id)));
    }
    TRY(require(winner->group_id == merge_.group_id,
                fmt::format("winner {} is not in group {}; a merge never crosses a group boundary",
                            winner_text, merge_.group_id)));
    if (const auto other = superseded_by(*winner)) {
      return fail(edge::failed_precondition(
          fmt::format("winner {} has itself already been merged into {}; merging onto it would "
                      "build a chain no read path follows. Merge onto {} instead",
                      winner_text, *other, *other)));
    }
    reply.winner_name = winner->name;

    uint64_t edges = 0;
    for (const Uuid16& loser : merge_.losers) {
      reply.losers.push_back(TRY(describe(loser)));
      edges += reply.losers.back().incident_edges;
    }
    reply.edges_to_repoint = saturated(edges);
    names_.erase(winner->name);
    reply.aliases_to_fold.assign(names_.begin(), names_.end());

    std::set<std::string> aliases = graph::aliases_of(*winner);
    const size_t known = aliases.size();
    aliases.insert(names_.begin(), names_.end());
    names_ = aliases;
    names_.insert(winner->name);
    std::ranges::move(TRY(in_context("reading the losers' facts failed", settle_facts())),
                      std::back_inserter(before_));
    const bool was_brought_back = winner->attributes.erase(graph::kSupersededBy) > 0;
    if (aliases.size() > known) graph::set_aliases(*winner, aliases);
    if (aliases.size() > known || was_brought_back) {
      before_.push_back(pb::Effect::put_node(*std::move(winner)));
    }
    return {};
  }

  edge::Result<pb::MergedEntity> describe(const Uuid16& loser) {
    const std::string text = uuid_text(loser);
    auto node = TRY(in_context("reading loser " + text, find(loser)));
    if (!node) {
      return fail(edge::not_found(fmt::format(
          "loser {} names no node on the shard that owns group {}", text, merge_.group_id)));
    }
    TRY(require(node->group_id == merge_.group_id,
                fmt::format("loser {} is not in group {}; a merge never pulls facts across groups",
                            text, merge_.group_id)));
    pb::MergedEntity merged{.uuid = text, .name = node->name};
    std::set<Uuid16> edges = TRY(edges_of(loser));
    if (graph::has_superseded_mark(*node)) {
      // Dreams only mark duplicates, and leave their edges on them. These still have to be merged.
      edges = TRY(in_context("reading the edges of loser " + text, except_mark(loser, edges)));
      auto other = superseded_by(*node);
      if (other && edges.empty()) {
        merged.already_superseded = true;
        merged.superseded_by = std::move(*other);
        return merged;
      }
      node->attributes.erase(graph::kSupersededBy);
      before_.push_back(pb::Effect::put_node(*node));
    }
    merged.incident_edges = saturated(edges.size());
    moving_.merge(edges);
    names_.merge(graph::aliases_of(*node));
    if (!node->name.empty()) names_.insert(std::move(node->name));
    return merged;
  }

  // The merge makes one fact of the records that it stores under one uuid. That has the words of
  // one of them, and holds for as long as any of them does. So where one has ended, those that were
  // last stated before that end too. Those that say something else are moved here, under their own
  // uuids, and so are those in open conflicts, which name them by these.
  graph::Result<std::vector<pb::Effect>> settle_facts() {
    const auto find_edge = [&](const Uuid16& uuid) {
      return graph::get_edge(txn_, engine_.store(), engine_.shard(), uuid);
    };
    const auto moved = [&](const Uuid16& node) {
      return merge_.losers.contains(node) ? merge_.winner : node;
    };
    std::map<Uuid16, std::set<Uuid16>> joined;  // the records by their later uuid
    for (const Uuid16& uuid : moving_) {
      const auto edge = TRY(find_edge(uuid));
      if (!edge || edge->group_id != merge_.group_id) continue;
      const auto src = Uuid16::from_bytes(edge->src), dst = Uuid16::from_bytes(edge->dst);
      if (!src || !dst || uuid != fact_edge_uuid(*src, *dst, edge->name)) continue;
      const Uuid16 later = fact_edge_uuid(moved(*src), moved(*dst), edge->name);
      joined[later].insert({uuid, later});  // the winner may have a record of its own
    }

    const std::set<Uuid16> disputed = TRY(disputed_facts());
    const auto is_disputed = [&](const Uuid16& uuid) { return disputed.contains(uuid); };
    std::vector<pb::Effect> effects;
    for (const auto& [later, uuids] : joined) {
      std::vector<pb::EdgeRecord> facts;
      // By relation: that of the winner's record may have been corrected by hand.
      std::map<std::string, std::optional<int64_t>> ends_us;
      for (const Uuid16& uuid : uuids) {
        auto fact = TRY(find_edge(uuid));
        if (!fact) continue;
        std::optional<int64_t>& end_us = ends_us[fact->name];
        end_us = std::max(end_us, fact->t_invalid_us);
        facts.insert(uuid == later ? facts.begin() : facts.end(), *std::move(fact));
      }
      if (facts.size() < 2 && std::ranges::none_of(uuids, is_disputed)) continue;
      const auto kept = meaning_of(facts.front());
      for (pb::EdgeRecord& fact : facts) {
        const std::optional<int64_t> end_us = ends_us[fact.name];
        const bool is_outdated = end_us && !fact.t_invalid_us &&
                                 enrich::stated_at_us(fact) < *end_us && fact.t_valid_us <= end_us;
        if (is_outdated) enrich::end_fact(fact, *end_us, Clock::system().now_us());
        const bool is_apart =
            is_disputed(Uuid16::load(fact.edge_uuid.data())) || meaning_of(fact) != kept;
        if (is_apart) {
          fact.src = moved(Uuid16::load(fact.src.data())).to_bytes();
          fact.dst = moved(Uuid16::load(fact.dst.data())).to_bytes();
        }
        if (is_apart || is_outdated) effects.push_back(pb::Effect::put_edge(std::move(fact)));
      }
    }
    return effects;
  }

  // The relation, and what the sentence says beside it and the names of those who are merged: "Ada
  // likes tea" and "Lovelace likes tea" will be the same.
  std::tuple<std::string, bool, std::vector<std::string>> meaning_of(
      const pb::EdgeRecord& fact) const {
    std::string known_words = fact.name;
    std::ranges::replace(known_words, '_', ' ');
    for (const std::string& name : names_) known_words += ' ' + name;
    enrich::Statement statement({}, fact.fact, known_words, {}, 0);
    return {fact.name, statement.is_denial, std::move(statement.news)};
  }

  // The group's facts in open conflicts.
  graph::Result<std::set<Uuid16>> disputed_facts() {
    std::set<Uuid16> facts;
    const auto label = TRY(engine_.schema(txn_)).label_id("Conflict");
    if (!label) return facts;
    const auto scope = graph::AclScope::of_group(merge_.group_id);
    const int64_t now_us = Clock::system().now_us();
    for (const Uuid16& uuid :
         TRY(graph::scan_label(txn_, engine_.store(), engine_.shard(), *label))) {
      const auto conflict = TRY(find(uuid));
      if (!conflict || conflict->group_id != merge_.group_id) continue;
      for (const std::string& fact : TRY(graph::disputed_facts(
               txn_, engine_.store(), engine_.shard(), scope, *conflict, now_us))) {
        facts.insert(*storage::parse_uuid(fact));
      }
    }
    return facts;
  }

  // Without the loser's SUPERSEDES edge to the node that replaces it, which stays with the loser.
  graph::Result<std::set<Uuid16>> except_mark(const Uuid16& loser, const std::set<Uuid16>& edges) {
    const auto supersedes = TRY(engine_.schema(txn_)).etype_id("SUPERSEDES");
    std::set<Uuid16> others;
    for (const Uuid16& uuid : edges) {
      auto edge = TRY(graph::get_edge(txn_, engine_.store(), engine_.shard(), uuid));
      if (!edge || edge->etype != supersedes || edge->src != loser.view()) {
        others.insert(uuid);
        continue;
      }
      const auto target = Uuid16::from_bytes(edge->dst);
      if (target && merge_.losers.contains(*target)) edge->dst = merge_.winner.to_bytes();
      after_.push_back(pb::Effect::put_edge(*std::move(edge)));
    }
    return others;
  }

  // A set, since an edge from the node to itself has two rows.
  edge::Result<std::set<Uuid16>> edges_of(const Uuid16& node) {
    std::set<Uuid16> edges;
    auto rows =
        storage::key_iterator(txn_, engine_.store()[graph::Cf::kGEdgeIncidence],
                              storage::keys::endpoint_incidence_prefix(engine_.shard(), node));
    for (rows.seek_to_first(); rows.valid(); rows.next()) {
      const auto parsed = storage::keys::parse_endpoint_incidence_key(rows.key());
      if (!parsed) {
        return fail(edge::internal("malformed endpoint-incidence key while summarizing edges for " +
                                   uuid_text(node)));
      }
      edges.insert(parsed->edge);
    }
    if (const auto status = rows.status(); !status) {
      return fail(edge::internal(fmt::format("scanning incident edges for {} failed: {}",
                                             uuid_text(node), status.error().message())));
    }
    return edges;
  }

  static uint32_t saturated(uint64_t count) {
    return static_cast<uint32_t>(std::min<uint64_t>(count, std::numeric_limits<uint32_t>::max()));
  }

  graph::Result<std::optional<pb::NodeRecord>> find(const Uuid16& uuid) {
    return graph::get_node(txn_, engine_.store(), engine_.shard(), uuid);
  }

  exec::Engine& engine_;
  rivize::Txn txn_;
  const Merge& merge_;
  std::set<std::string> names_;  // of the losers, and then of all that are merged
  std::set<Uuid16> moving_;      // their edges
  // The effects before and after the merge itself.
  std::vector<pb::Effect> before_;
  std::vector<pb::Effect> after_;
};

edge::Status commit_error(const exec::EngineError& error, const pb::MergeEntitiesRequest& request) {
  using Kind = graph::ApplyError::Kind;
  const std::string context =
      fmt::format("merging into {} in group {}", request.winner_uuid, request.group_id);
  const exec::ExecError* const cause = error.exec_error();
  if (!cause || cause->graph_kind() == graph::GraphError::Kind::kResourceLimit) {
    return engine_error_to_status(error);
  }
  const std::optional<Kind> kind = cause->apply_kind();
  if (kind == Kind::kRejected) {
    std::string_view reason = error.message();
    if (reason.starts_with(graph::ApplyError::kRejection)) {
      reason.remove_prefix(graph::ApplyError::kRejection.size());
    }
    return edge::aborted(fmt::format(
        "{}: the replicated apply rejected the command ({}) — committed state changed after it was "
        "validated. Nothing was written; re-run with dry_run = true to see the current reason, "
        "which the applying node also logged in full",
        context, reason));
  }
  if (kind == Kind::kLostLeadership || kind == Kind::kStaleRouting) {
    return edge::unavailable(fmt::format(
        "{}: leadership or routing moved before the merge was confirmed ({}); retry against the "
        "current leader",
        context, error.message()));
  }
  if (cause->graph_kind() == graph::GraphError::Kind::kInvalidBatch) {
    return edge::aborted(fmt::format(
        "{}: the command was rejected at apply — {}. Nothing was written (a merge is rejected in "
        "full, never partially applied)",
        context, error.message()));
  }
  return edge::internal(fmt::format("{}: {}", context, error.message()));
}

edge::Result<pb::MergeEntitiesResponse> merge_entities(const Coordinator& coordinator,
                                                       const pb::MergeEntitiesRequest& request) {
  const Merge merge = TRY(parse(request));
  TRY(require(
      request.dry_run || request.confirm,
      fmt::format("MergeEntities is destructive and hard to reverse: it would fold {} entities "
                  "into {} in group {}, repointing their edges, taking them out of the vector and "
                  "fulltext indexes and stamping them superseded. Run it with dry_run = true to "
                  "see exactly what it would do, then set confirm = true to proceed",
                  merge.losers.size(), request.winner_uuid, request.group_id)));
  const auto engine = TRY(coordinator.route(request.group_id, Access::kWrite));

  pb::MergeEntitiesResponse reply{
      .group_id = request.group_id, .winner_uuid = request.winner_uuid, .dry_run = request.dry_run};
  if (request.dry_run) {
    TRY(Plan::make(*engine, TRY(begin_read(*engine)), merge, reply));
    return reply;
  }

  edge::Result<> planned;
  const auto build = [&](const graph::Store& store,
                         uint32_t shard) -> exec::Result<std::optional<pb::EffectsBatch>> {
    auto plan = Plan::make(*engine, store.begin(), merge, reply);
    if (!plan) planned = fail(std::move(plan).error());
    const auto is_done = [](const pb::MergedEntity& loser) { return loser.already_superseded; };
    if (!plan || std::ranges::all_of(reply.losers, is_done)) return std::nullopt;
    return pb::EffectsBatch{.shard_id = shard,
                            .created_at_us = Clock::system().now_us(),
                            .effects = std::move(*plan).effects(request.reason)};
  };
  const auto committed = engine->commit(exec::CommitMode::kForeground, build);
  if (!committed) return fail(commit_error(committed.error(), request));
  TRY(planned);
  reply.applied = committed->has_value();
  return reply;
}

}  // namespace

void merge_methods(const Collaborators& node, edge::Routes& routes) {
  routes.add(pb::AdminService::kMergeEntities,
             [coordinator = node.coordinator](const edge::Call&, const auto& request) {
               return merge_entities(*coordinator, request);
             });
}

}  // namespace kelbrant::service
