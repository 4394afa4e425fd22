#include "dream/learning/learning_publisher.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "base/hash/blake3.h"
#include "graph/adjacency.h"
#include "graph/apply/attributes.h"
#include "graph/attributes.h"
#include "graph/builtins/names.h"
#include "graph/learning/coactivation.h"
#include "graph/learning/transitions.h"
#include "graph/records.h"
#include "storage/scan.h"
#include "wire/pb/projections.h"

namespace kelbrant::dream {
namespace {

using graph::Cf;
using graph::kHebbianPotentiated;
using graph::kHebbianWeight;
using graph::Store;
using graph::Uuid16;
namespace keys = graph::keys;

// Clients wait while a batch is built and applied, so it is short. An edge is written whole, and
// one alone may have a megabyte.
constexpr size_t kMostChecked = 128;
constexpr size_t kMostBytes = 3 << 20;

// A pass holds no more than this of its plan in memory.
constexpr size_t kMostPlanned = 16'384;

// A weight that decays differs from the stored one all the time. This much is worth a write.
constexpr float kNoticeable = 0.001F;
constexpr float kWeak = 0.05F;

constexpr uint32_t kFadedTier = 5;

Uuid16 similar_to_uuid(const UuidPair& pair) {
  return Uuid16::from_digest(
      blake3(graph::Key::of("kelbrant:dream:similar_to:v1", pair.first, pair.second)));
}

}  // namespace

LearningPublisher::LearningPublisher(exec::Engine& engine, std::shared_ptr<SearchLearning> learning,
                                     HebbianThresholds thresholds, const Clock& clock)
    : engine_(engine), learning_(std::move(learning)), thresholds_(thresholds), clock_(clock) {}

// `add`, an `Result<>(exec::Batch&, const Planned&)`, looks at one planned change again and adds
// its effects if it still stands.
template <typename Planned, typename Add>
Result<uint64_t> LearningPublisher::commit(std::span<const Planned> planned, Add add) {
  uint64_t committed = 0;
  while (!planned.empty()) {
    size_t checked = 0;
    const auto build = [&](exec::Batch& batch) -> Result<> {
      batch.created_at_us = clock_.now_us();
      size_t bytes = 0;
      for (checked = 0; checked < std::min(planned.size(), kMostChecked) && bytes < kMostBytes;) {
        const size_t before = batch.effects.size();
        TRY(add(batch, planned[checked++]));
        for (const pb::Effect& effect : std::span(batch.effects).subspan(before)) {
          bytes += wire::encoded_size(effect);
        }
      }
      return {};
    };
    const auto reply = TRY(engine_.commit(exec::CommitMode::kBackground, build));
    if (reply) committed += reply->effects_applied;
    planned = planned.subspan(checked);
  }
  return committed;
}

// --- Transitions ---

Result<uint64_t> LearningPublisher::materialize_pas() {
  const Store& store = engine_.store();
  const uint32_t shard = engine_.shard();
  const auto both_exist = [](const graph::ShardView& at, const UuidPair& pair) -> Result<bool> {
    return TRY(graph::has_element(at, pair.first)) && TRY(graph::has_element(at, pair.second));
  };

  struct Plan {
    std::vector<UuidPair> changed;
    std::vector<UuidPair> gone;  // what they are about was deleted
  };
  std::optional<UuidPair> after;
  const auto plan = [&]() -> Result<Plan> {
    Plan next;
    rivize::Txn txn = store.begin();
    for (const UuidPair& pair :
         TRY(graph::changed_transitions(store, shard, published_at_, after, kMostPlanned))) {
      (TRY(both_exist({txn, store, shard}, pair)) ? next.changed : next.gone).push_back(pair);
      after = pair;
    }
    TRY(graph::forget_p_trans(store, shard, next.gone));
    return next;
  };

  const auto add = [&](exec::Batch& batch, const UuidPair& pair) -> Result<> {
    const auto& [from, to] = pair;
    if (!TRY(both_exist(batch.at, pair))) return {};
    const uint64_t count = TRY(graph::get_p_trans(batch.at, from, to));
    if (count == 0) return {};
    batch.add(pb::Effect::put_p_trans_m(
        {.from_uuid = from.to_bytes(), .to_uuid = to.to_bytes(), .count = count}));
    return {};
  };

  const rivize::Moment start = store.begin().moment();
  uint64_t committed = 0;
  while (true) {
    const Plan next = TRY(plan());
    committed += TRY(commit(std::span(next.changed), add));
    if (next.changed.size() + next.gone.size() < kMostPlanned) break;
  }
  published_at_ = start;
  return committed;
}

// --- Pairs of nodes ---

// Judges pairs by one view of the shard. It is fastest if they come sorted.
class LearningPublisher::Pairs {
 public:
  enum class Act : uint8_t {
    kNothing,
    kForget,
    kJoin,
    kSetWeight,
    kClearWeight,
    kRetireEdge,
  };

  struct Judgement {
    Act act = Act::kNothing;
    float weight = 0;
    bool potentiated = false;
    std::optional<pb::EdgeRecord> edge = {};  // that joins the two
  };

  Pairs(const graph::ShardView& at, HebbianThresholds thresholds, int64_t now_us)
      : at_(at), thresholds_(thresholds), now_us_(now_us) {}

  Result<Judgement> judge(const UuidPair& pair, pb::CoactCounter counter) {
    const auto& [lo, hi] = pair;
    if (!first_ || first_->uuid != lo) first_ = Node{lo, TRY(access(lo))};
    if (!first_->access) return Judgement{Act::kForget};
    const auto second = TRY(access(hi));
    if (!second) return Judgement{Act::kForget};
    std::optional<pb::EdgeRecord> edge;
    const bool can_join = may_join(*first_->access, *second);
    if (can_join) edge = TRY(edge_between(lo, hi));
    // An earlier leader may have potentiated the pair, which is for good.
    counter.potentiated |= edge && is_potentiated(*edge) && !is_expired(*edge);

    const float weight = graph::coactivation_weight(counter, now_us_);
    const bool is_weak = weight < kWeak && !counter.potentiated;
    const bool is_strong = weight >= thresholds_.similar_to_min;
    Judgement judgement{is_weak ? Act::kForget : Act::kNothing, weight, counter.potentiated,
                        std::move(edge)};
    if (!can_join) return judgement;
    if (!judgement.edge) {
      if (is_strong) judgement.act = Act::kJoin;
      return judgement;
    }
    const pb::EdgeRecord& known = *judgement.edge;
    const bool is_ours = known.edge_uuid == similar_to_uuid(pair).view();
    if (is_expired(known)) {
      if (is_ours && is_strong) judgement.act = Act::kJoin;
    } else if (is_ours && is_weak) {
      judgement.act = Act::kRetireEdge;
    } else if (is_ours || weight >= thresholds_.adjacent_min) {
      judgement.act = weight_act(known, judgement);
    } else if (known.attributes.contains(kHebbianWeight)) {
      judgement.act = is_weak ? Act::kClearWeight : weight_act(known, judgement);
    }
    return judgement;
  }

  // Of the first node of the pair judged last.
  const std::string& group_id() const { return first_->access->group_id; }
  const Bytes& acl_tag() const { return first_->access->acl_tag; }

 private:
  struct Access {
    std::string group_id;
    Bytes acl_tag;
  };
  struct Node {
    Uuid16 uuid;
    std::optional<Access> access;  // nothing if there is no such node
  };

  Result<std::optional<Access>> access(const Uuid16& node) {
    const auto row = TRY(at_.find(Cf::kGNode, keys::node_key(at_.shard, node)));
    if (!row) return std::nullopt;
    const auto record = TRY(wire::decode<pb::NodeAccessProjection>(*row));
    return Access{std::string(record.group_id), Bytes(record.acl_tag)};
  }

  // Memories of two tenants never join. Nobody changes what a pack has brought, and the holders of
  // a shared document must not see what others search for.
  static bool may_join(const Access& first, const Access& second) {
    const auto tag = graph::AclTag::from_bytes(first.acl_tag);
    return tag && tag->kind == graph::AclTag::Kind::kGroup && second.acl_tag == first.acl_tag;
  }

  // An edge between the two nodes, if possible one that still holds.
  Result<std::optional<pb::EdgeRecord>> edge_between(const Uuid16& lo, const Uuid16& hi) {
    std::optional<pb::EdgeRecord> expired;
    for (const auto expand : {graph::expand_out_to, graph::expand_in_from}) {
      for (const auto& neighbor : TRY(expand(at_, lo, hi, std::nullopt, graph::kGoOn))) {
        auto edge = TRY(graph::get_edge(at_, neighbor.edge));
        // What another tenant or a pack says of the two is not ours to change.
        if (!edge || edge->acl_tag != first_->access->acl_tag) continue;
        if (!is_expired(*edge)) return edge;
        if (!expired) expired = std::move(edge);
      }
    }
    return expired;
  }

  bool is_expired(const pb::EdgeRecord& edge) const {
    return edge.t_expired_us && *edge.t_expired_us <= now_us_;
  }

  static bool is_potentiated(const pb::EdgeRecord& edge) {
    const pb::PValue* const potentiated = edge.attributes.get(kHebbianPotentiated);
    const bool* const stored = potentiated ? potentiated->kind.bool_value() : nullptr;
    return stored && *stored;
  }

  // The stored weight is replaced if it differs noticeably, and the record has room for it.
  static Act weight_act(const pb::EdgeRecord& edge, const Judgement& judgement) {
    constexpr size_t kWeightBytes = 100;
    if (wire::encoded_size(edge) > graph::kMaxRecordSize - kWeightBytes) return Act::kNothing;
    const float difference = graph::hebbian_weight_of(edge.attributes) - judgement.weight;
    const bool is_same = is_potentiated(edge) == judgement.potentiated &&
                         edge.attributes.contains(kHebbianWeight) &&
                         std::abs(difference) <= kNoticeable;
    return is_same ? Act::kNothing : Act::kSetWeight;
  }

  const graph::ShardView at_;
  const HebbianThresholds thresholds_;
  const int64_t now_us_;
  std::optional<Node> first_;
};

Result<uint64_t> LearningPublisher::materialize_hebbian(
    std::chrono::steady_clock::duration at_most) {
  const Store& store = engine_.store();
  const uint32_t shard = engine_.shard();
  const auto start = std::chrono::steady_clock::now();
  const auto is_over = [&] { return std::chrono::steady_clock::now() - start >= at_most; };

  struct Plan {
    std::vector<UuidPair> changes;
    std::vector<UuidPair> forgotten;
    Bytes last;  // the key that the next one goes on after; empty at the end of all pairs
  };
  const auto plan = [&]() -> Result<Plan> {
    Plan next;
    rivize::Txn txn = store.begin();
    Pairs pairs({txn, store, shard}, thresholds_, clock_.now_us());
    const auto judge = [&](ByteView key, ByteView row) -> Result<storage::Walk> {
      const auto pair = keys::pcoact_pair_from_key(key);
      const auto counter = wire::decode<pb::CoactCounter>(row);
      if (!pair || !counter) return storage::Walk::kContinue;
      switch (TRY(pairs.judge(*pair, *counter)).act) {
        case Pairs::Act::kNothing:
          break;
        case Pairs::Act::kForget:
          next.forgotten.push_back(*pair);
          break;
        default:
          next.changes.push_back(*pair);
      }
      const bool is_full = next.changes.size() + next.forgotten.size() == kMostPlanned;
      if (!is_full && !is_over()) return storage::Walk::kContinue;
      next.last = key;
      return storage::Walk::kStop;
    };
    TRY(storage::scan_prefix_after(txn, store[Cf::kPCoact], keys::pcoact_prefix(shard),
                                   judged_up_to_, judge));
    return next;
  };

  const auto add = [this](exec::Batch& batch, const UuidPair& pair) -> Result<> {
    const auto counter = TRY(graph::get_coact(batch.at, pair.first, pair.second));
    if (!counter) return {};
    Pairs pairs(batch.at, thresholds_, batch.created_at_us);
    auto [act, weight, potentiated, edge] = TRY(pairs.judge(pair, *counter));
    switch (act) {
      case Pairs::Act::kNothing:
      case Pairs::Act::kForget:
        break;
      case Pairs::Act::kJoin: {
        batch.add(pb::Effect::put_edge(
            {.edge_uuid = similar_to_uuid(pair).to_bytes(),
             .etype = batch.at.names().etype_id(graph::etypes::kSimilarTo),
             .src = pair.first.to_bytes(),
             .dst = pair.second.to_bytes(),
             .name = std::string(graph::etypes::kSimilarTo),
             .group_id = pairs.group_id(),
             .acl_tag = pairs.acl_tag(),
             .t_created_us = batch.created_at_us,
             .attributes = {
                 {std::string(kHebbianWeight), pb::PValue::float_value(weight)},
                 {std::string(kHebbianPotentiated), pb::PValue::bool_value(potentiated)}}}));
        break;
      }
      case Pairs::Act::kSetWeight:
        batch.add(pb::Effect::put_hebbian_weight({.edge_uuid = edge->edge_uuid,
                                                  .weight_bits = std::bit_cast<uint32_t>(weight),
                                                  .potentiated = potentiated}));
        break;
      case Pairs::Act::kClearWeight:
        edge->attributes.erase(kHebbianWeight);
        edge->attributes.erase(kHebbianPotentiated);
        batch.add(pb::Effect::put_edge(*std::move(edge)));
        break;
      case Pairs::Act::kRetireEdge: {
        const Bytes uuid = edge->edge_uuid;
        edge->t_expired_us = batch.created_at_us;
        edge->attributes.insert_or_assign(
            graph::kDecayClass,
            pb::PValue::int_value(std::to_underlying(pb::SourceClass::kSynthetic)));
        edge->attributes.insert_or_assign(graph::kDecayActor,
                                          pb::PValue::string_value("dream:hebbian-decay"));
        batch.add(pb::Effect::put_edge(*std::move(edge)));
        batch.add(pb::Effect::degrade_element(
            {.element_uuid = uuid, .is_edge = true, .tier = kFadedTier}));
        break;
      }
    }
    return {};
  };

  uint64_t committed = 0;
  do {
    const Plan next = TRY(plan());
    committed += TRY(commit(std::span(next.changes), add));
    TRY(graph::retire_coact(store, shard, next.forgotten));
    judged_up_to_ = next.last;
  } while (!judged_up_to_.empty() && !is_over());
  return committed;
}

// --- Fusion weights ---

uint64_t LearningPublisher::fusion_groups() const {
  return learning_ ? learning_->weights.learned_since(last_fusion_step_).groups.size() : 0;
}

Result<uint64_t> LearningPublisher::materialize_fusion() {
  if (!learning_) return 0;
  const auto learned = learning_->weights.learned_since(last_fusion_step_);
  const auto add = [this](exec::Batch& batch, const auto& group) -> Result<> {
    const auto& [group_id, total] = group;
    // What is stored may come from another leader, or from this node before it was restarted.
    const auto stored = TRY(graph::fusion::get_fusion_weights(batch.at, group_id));
    graph::fusion::Vector logits{};
    if (stored) logits = graph::fusion::logits_of(*stored);
    const graph::fusion::Vector& before = materialized_[group_id];
    for (size_t i = 0; i < logits.size(); ++i) logits[i] += total[i] - before[i];
    batch.add(pb::Effect::put_fusion_weights(
        {.group_id = group_id, .weights = graph::fusion::materialized_weights(logits)}));
    return {};
  };
  uint64_t committed = 0;
  for (std::span rest(learned.groups); !rest.empty();) {
    const auto next = rest.first(std::min(rest.size(), kMostChecked));
    auto written = commit(next, add);
    // Noted after each batch, since the next pass must not add these again. Where it is unclear
    // whether they were written, a step is rather lost than counted twice.
    if (written || written.error().may_be_done()) {
      for (const auto& [group_id, logits] : next) materialized_[group_id] = logits;
    }
    committed += TRY(std::move(written));
    rest = rest.subspan(next.size());
  }
  last_fusion_step_ = learned.last_step;
  return committed;
}

}  // namespace kelbrant::dream
