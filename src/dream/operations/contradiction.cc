// CONTRADICTION looks for facts between the same two nodes that cannot hold at once. Some exclude
// each other by their names alone; about the others it asks the model. It settles nothing: each
// pair gets a `Conflict` node that names the two.

#include "enrich/stages/contradiction.h"

#include <algorithm>
#include <tuple>
#include <utility>
#include <vector>

#include "base/text/ascii.h"
#include "dream/operations/operations.h"
#include "dream/operations/records.h"
#include "graph/read_mode.h"
#include "graph/records.h"
#include "storage/uuid.h"

namespace kelbrant::dream {
namespace {

constexpr std::string_view kContradiction = "contradiction";

// Relations that exclude each other by their names alone.
constexpr std::pair<std::string_view, std::string_view> kAntonyms[] = {
    {"is_a", "is_not_a"},         {"loves", "hates"},       {"likes", "dislikes"},
    {"confirms", "refutes"},      {"includes", "excludes"}, {"supports", "contradicts"},
    {"present_in", "absent_from"}};

bool are_antonyms(std::string_view relation, std::string_view other) {
  return std::ranges::any_of(kAntonyms, [&](const auto& pair) {
    return (equal_in_any_case(relation, pair.first) && equal_in_any_case(other, pair.second)) ||
           (equal_in_any_case(relation, pair.second) && equal_in_any_case(other, pair.first));
  });
}

constexpr size_t kPairsPerCall = 32;
constexpr uint64_t kTokensPerPair = 64;  // beside those of the two texts

struct Fact {
  Uuid16 smaller_end;
  Uuid16 larger_end;
  Uuid16 uuid;
  std::string relation;
  bool has_text = false;  // or there is nothing for a model to judge

  auto ends() const { return std::tie(smaller_end, larger_end); }
};

using Pair = std::pair<Uuid16, Uuid16>;

Result<std::vector<Fact>> live_facts(const DreamStep& step) {
  const storage::SchemaRegistry& names = step.engine->store().names();
  std::vector<Fact> facts;
  TRY(each_edge(
      step, kContradiction, [&](const Uuid16& uuid, const pb::EdgeRecord& edge) -> Result<> {
        if (edge.t_expired_us || !graph::was_true(edge, step.now_us)) return {};
        const auto source = Uuid16::from_bytes(edge.src);
        const auto target = Uuid16::from_bytes(edge.dst);
        if (!source || !target) {
          return fail(malformed_job("contradiction: element uuid is not 16 bytes"));
        }
        const auto [smaller, larger] = std::minmax(*source, *target);
        // A fact without a name goes by its edge type.
        facts.push_back(
            {smaller, larger, uuid,
             edge.name.empty() ? std::string(names.etype_name(edge.etype).value_or("")) : edge.name,
             !edge.fact.empty()});
        return {};
      }));
  std::ranges::sort(facts, {}, [](const Fact& fact) {
    return std::tie(fact.smaller_end, fact.larger_end, fact.uuid);
  });
  return facts;
}

// Puts pairs of facts to the model, for as long as the budget lasts.
class Judge {
 public:
  Judge(const DreamStep& step, std::vector<Pair>& disputed) : step_(step), disputed_(disputed) {}

  Result<> add(const Uuid16& fact, const Uuid16& other) {
    if (has_given_up_) return {};
    pairs_.emplace_back(fact, other);
    return pairs_.size() < kPairsPerCall ? Result<>() : finish();
  }

  // Asks about the pairs that are left.
  Result<> finish() {
    const std::vector<Pair> pairs = std::exchange(pairs_, {});
    has_given_up_ = has_given_up_ || !step_.dreamer || !step_.dreamer->may_spend();
    if (has_given_up_ || pairs.empty()) return {};
    std::vector<Pair> asked;
    std::vector<enrich::Question> questions;
    uint64_t tokens = 0;
    for (const Pair& pair : pairs) {
      auto question = TRY(question_for(pair, tokens));
      if (!question) continue;
      questions.push_back({asked.size(), *std::move(question)});
      asked.push_back(pair);
    }
    if (asked.empty()) return {};
    enrich::Failures failures;  // such a pair gets an empty answer
    const auto verdicts = step_.dreamer->asker(failures).ask<enrich::InvalidationVerdict>(
        enrich::kInvalidation, questions);
    step_.dreamer->debit(tokens);
    has_given_up_ = !verdicts;
    for (size_t i = 0; verdicts && i < asked.size(); ++i) {
      const enrich::InvalidationVerdict& verdict = (*verdicts)[i];
      for (const auto* numbers : {&verdict.over, &verdict.untrue, &verdict.unclear}) {
        if (!std::ranges::count(*numbers, 0)) continue;
        disputed_.push_back(asked[i]);
        break;
      }
    }
    return {};
  }

 private:
  // Nothing if one of the facts has gone. Otherwise its price is added to the tokens.
  Result<std::optional<inference::Json>> question_for(const Pair& pair, uint64_t& tokens) const {
    const graph::Store& store = step_.engine->store();
    const uint32_t shard = step_.engine->shard();
    rivize::Txn txn = store.begin();
    const auto fact = TRY(graph::get_edge({txn, store, shard}, pair.first));
    const auto other = TRY(graph::get_edge({txn, store, shard}, pair.second));
    if (!fact || !other) return std::nullopt;
    tokens += estimated_tokens(fact->fact) + estimated_tokens(other->fact) + kTokensPerPair;
    return TRY(enrich::question_about({txn, store, shard}, *fact, {&*other, 1}));
  }

  const DreamStep& step_;
  std::vector<Pair>& disputed_;
  std::vector<Pair> pairs_;
  bool has_given_up_ = false;
};

Result<> write(const Pair& pair, exec::GraphChanges& graph) {
  Attributes marks;
  set_synthetic(marks);
  set_actor(marks, kContradiction);
  TRY(enrich::put_conflict(graph, {storage::uuid_text(pair.first), storage::uuid_text(pair.second)},
                           std::move(marks)));
  return {};
}

}  // namespace

Result<DreamPlan> find_contradictions(const DreamStep& step) {
  const std::vector<Fact> facts = TRY(live_facts(step));
  std::vector<Pair> disputed;
  Judge judge(step, disputed);
  for (size_t i = 0; i < facts.size(); ++i) {
    for (size_t j = i + 1; j < facts.size() && facts[j].ends() == facts[i].ends(); ++j) {
      if (are_antonyms(facts[i].relation, facts[j].relation)) {
        disputed.emplace_back(facts[i].uuid, facts[j].uuid);
      } else if (facts[i].has_text && facts[j].has_text) {
        TRY(judge.add(facts[i].uuid, facts[j].uuid));
      }
    }
  }
  TRY(judge.finish());
  return DreamPlan{.changes = disputed.size(),
                   .write = [disputed = std::move(disputed)](size_t i, exec::GraphChanges& graph) {
                     return write(disputed[i], graph);
                   }};
}

}  // namespace kelbrant::dream
