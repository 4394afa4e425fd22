#include "graph/apply/merge.h"

#include <set>
#include <string>
#include <utility>
#include <vector>

#include "base/log.h"
#include "base/text/hex.h"
#include "graph/adjacency.h"
#include "graph/apply/authorize.h"
#include "graph/apply/checks.h"
#include "graph/apply/derived_rows.h"
#include "graph/apply/edges/incidence.h"
#include "graph/apply/elements.h"
#include "graph/apply/vectors.h"
#include "graph/attributes.h"
#include "storage/pvalue.h"

namespace kelbrant::graph {
namespace {

// The one merge that a batch asked for. Nothing is written before all its checks have passed.
class Merge {
 public:
  Merge(ApplyContext& ctx, std::string_view group_id, const Uuid16& winner)
      : ctx_(ctx), group_id_(group_id), winner_(winner) {}

  Result<> add_loser(const Uuid16& loser);
  Result<> check_participants();
  Result<> apply();

 private:
  // The line in the log tells an operator which node it was; the error reaches only the proposer.
  std::unexpected<Error> refuse(const Uuid16& offender, std::string_view reason,
                                std::string_view error) const;

  Result<> move_edges(const Uuid16& loser);
  Result<> move_edge(const Uuid16& loser, const Uuid16& edge);
  Result<> supersede(const Uuid16& loser, pb::NodeRecord record);
  Result<> store_aliases(const std::set<std::string>& aliases);

  ApplyContext& ctx_;
  const std::string_view group_id_;
  const Uuid16 winner_;
  pb::NodeRecord winner_record_;
  std::set<Uuid16> losers_;  // merged in this order
};

std::unexpected<Error> Merge::refuse(const Uuid16& offender, std::string_view reason,
                                     std::string_view error) const {
  log_line(
      "MergeEntities REJECTED — {}. group {}, winner {}, offending uuid {}. The WHOLE command was "
      "refused and NOTHING was written: a partially applied merge (some facts moved, the loser "
      "still live and still indexed) is worse than no merge.",
      reason, group_id_, to_hex(winner_.view()), to_hex(offender.view()));
  return fail(invalid_batch(error));
}

Result<> Merge::add_loser(const Uuid16& loser) {
  if (loser == winner_) {
    return refuse(loser, "the winner also appears in the loser set",
                  "MergeEntities: winner and loser sets intersect");
  }
  losers_.insert(loser);
  return {};
}

Result<> Merge::check_participants() {
  std::optional<pb::NodeRecord> winner = TRY(stored_node(ctx_, winner_));
  if (!winner) {
    return refuse(winner_, "the winner uuid names no node on this shard",
                  "MergeEntities: winner uuid names no node on this shard");
  }
  if (winner->group_id != group_id_) {
    return refuse(winner_, "the winner belongs to a different group",
                  "MergeEntities: winner is not in the command's group");
  }
  if (is_superseded(*winner)) {
    return refuse(winner_, "the winner has itself already been superseded",
                  "MergeEntities: winner is itself superseded");
  }
  winner_record_ = *std::move(winner);

  for (auto loser = losers_.begin(); loser != losers_.end();) {
    const std::optional<pb::NodeRecord> record = TRY(stored_node(ctx_, *loser));
    if (!record) {
      return refuse(*loser, "this loser uuid names no node on this shard",
                    "MergeEntities: a loser uuid names no node on this shard");
    }
    if (record->group_id != group_id_) {
      return refuse(*loser, "this loser belongs to a different group",
                    "MergeEntities: a loser is not in the command's group");
    }
    loser = is_superseded(*record) ? losers_.erase(loser) : std::next(loser);
  }
  return {};
}

Result<> Merge::apply() {
  if (losers_.empty()) return {};
  std::set<std::string> aliases = aliases_of(winner_record_);
  for (const Uuid16& loser : losers_) {
    TRY(move_edges(loser));
    pb::NodeRecord record = TRY(stored_node(ctx_, loser)).value();
    aliases.merge(aliases_of(record));
    if (!record.name.empty()) aliases.insert(record.name);
    TRY(supersede(loser, std::move(record)));
  }
  aliases.erase(winner_record_.name);
  TRY(repoint_unique_entity_rows(ctx_, group_id_, losers_, winner_));
  return store_aliases(aliases);
}

Result<> Merge::move_edges(const Uuid16& loser) {
  for (const Uuid16& edge : TRY(incident_edges(ctx_, loser))) {
    TRY(move_edge(loser, edge));
    TRY(check_writes(ctx_));
  }
  return {};
}

Result<> Merge::move_edge(const Uuid16& loser, const Uuid16& edge) {
  const auto record = TRY(stored_edge(ctx_, edge));
  if (!record) return {};
  const storage::EdgeEnds before = TRY(stored_edge_ends(*record));
  storage::EdgeEnds after = before;
  if (before.src == loser) after.src = winner_;
  if (before.dst == loser) after.dst = winner_;
  if (after == before) return {};
  pb::EdgeRecord moved = *record;
  moved.src = after.src.to_bytes();
  moved.dst = after.dst.to_bytes();
  if (after.dst != before.dst) {
    moved.dst_shard.reset();
    moved.routing_epoch.reset();
  }

  // `put_edge` would skip an edge without an endpoint, after its old rows have been deleted.
  const bool is_mirror = !TRY(owns_edge(ctx_, edge));
  const bool is_remote = moved.dst_shard && *moved.dst_shard != ctx_.shard;
  if ((!is_mirror && !TRY(authorize_node(ctx_, after.src))) ||
      (!is_remote && !TRY(authorize_node(ctx_, after.dst)))) {
    report_dangling_edge(ctx_, "merge", edge, after);
    return {};
  }

  return put_edge(ctx_, moved, is_mirror ? EdgeSide::kLandedMirror : EdgeSide::kOwn);
}

Result<> Merge::supersede(const Uuid16& loser, pb::NodeRecord record) {
  TRY(maintain_element_postings(ctx_, loser, &record, {}));
  TRY(delete_all_vectors(ctx_, loser));
  record.attributes.insert_or_assign(kSupersededBy,
                                     pb::PValue::string_value(to_hex(winner_.view())));
  return ctx_.txn.put(ctx_.store[Cf::kGNode], keys::node_key(ctx_.shard, loser),
                      TRY(encode_checked_node(record)));
}

Result<> Merge::store_aliases(const std::set<std::string>& aliases) {
  if (aliases.empty()) return {};
  pb::PList list;
  for (const std::string& alias : aliases) list.items.push_back(pb::PValue::string_value(alias));
  pb::NodeRecord renamed = winner_record_;
  renamed.attributes.insert_or_assign(kAliases, pb::PValue::list_value(std::move(list)));
  TRY(maintain_element_postings(ctx_, winner_, &winner_record_, &renamed));
  return ctx_.txn.put(ctx_.store[Cf::kGNode], keys::node_key(ctx_.shard, winner_),
                      TRY(encode_checked_node(renamed)));
}

}  // namespace

// Clients may have stored anything in this attribute. Only the strings in a valid list count.
std::set<std::string> aliases_of(const pb::NodeRecord& node) {
  std::set<std::string> aliases;
  const pb::PValue* stored = node.attributes.get(kAliases);
  if (!stored || !stored->kind.list_value() || !storage::from_pvalue(*stored)) return aliases;
  for (const pb::PValue& item : stored->kind.list_value()->items) {
    if (const std::string* alias = item.kind.string_value()) aliases.insert(*alias);
  }
  return aliases;
}

Result<> merge_entities(ApplyContext& ctx, const pb::MergeEntities& effect) {
  const Uuid16 winner = TRY(checked_uuid(effect.winner_uuid));
  TRY(authorize_element(ctx, winner));
  Merge merge(ctx, effect.group_id, winner);
  if (effect.loser_uuids.empty()) return {};
  for (const Bytes& bytes : effect.loser_uuids) {
    const Uuid16 loser = TRY(checked_uuid(bytes));
    TRY(authorize_element(ctx, loser));
    TRY(merge.add_loser(loser));
  }
  TRY(merge.check_participants());
  ctx.has_merge = true;
  return merge.apply();
}

}  // namespace kelbrant::graph
