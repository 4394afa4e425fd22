// The two procedures for full-text search:
//
//   CALL db.index.fulltext.queryNodes('episode_content', 'red apple', {limit: 10})
//   YIELD node, score
//
// Both find the best hits first. A hit that the running script has deleted is left out.

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

#include <fmt/core.h>

#include "exec/eval/expression.h"
#include "exec/ops/operators.h"
#include "index/text/scorer.h"
#include "storage/keys.h"
#include "wire/codec.h"
#include "wire/pb/projections.h"

namespace kelbrant::exec {
namespace {

namespace keys = storage::keys;
using storage::Cf;

constexpr std::string_view kQueryNodes = "db.index.fulltext.queryNodes";
constexpr std::string_view kQueryRelationships = "db.index.fulltext.queryRelationships";

// The slot of a column. Without a YIELD, it is bound to its own name, unless that is in scope.
Slot slot_of(const plan::ProcedureCall& call, std::string_view column, Slots& slots) {
  const auto item = std::ranges::find(call.yields, column, &cypher::ast::YieldItem::field);
  if (item != call.yields.end()) return slots.bind(item->alias.value_or(item->field));
  return slots.find(column) ? slots.add() : slots.bind(column);
}

template <typename T>
Result<T> expect(const RuntimeValue& value, std::string_view what, std::string_view kind) {
  if (const T* content = value.as<T>()) return *content;
  return fail(
      type_error(fmt::format("fulltext {} must be {}, got {}", what, kind, value.debug_text())));
}

Result<uint64_t> limit_in(const Value::Map& options) {
  const Value* limit = options.get("limit");
  if (!limit) return fail(type_error("fulltext options map must set 'limit'"));
  const int64_t count = TRY(expect<int64_t>(RuntimeValue(*limit), "'limit' option", "an integer"));
  return std::max<int64_t>(count, 0);
}

class FulltextSearchOp final : public Operator {
 public:
  FulltextSearchOp(const plan::ProcedureCall& call, Slots& slots)
      : name_(call.name), finds_edges_(call.name == kQueryRelationships) {
    for (const auto& arg : call.args) args_.push_back(compile(*arg, slots));
    element_ = slot_of(call, finds_edges_ ? "relationship" : "node", slots);
    score_ = slot_of(call, "score", slots);
    if (!slots.find(kHitName)) slots.restore(kHitName, element_);
  }

  void restart() override {
    has_started_ = false;
    hits_ = {};
    kept_.clear();
  }

  Result<bool> next(ExecContext& context, Row& row) override {
    if (!has_started_) {
      hits_ = TRY(search(context, row));
      at_ = 0;
      has_started_ = true;
    }
    while (at_ < hits_.size()) {
      const auto& [kind, uuid, score] = hits_[at_++];
      RuntimeValue element;
      if (finds_edges_) {
        if (EdgeRef edge = TRY(context.load_edge(uuid))) element = RuntimeValue(std::move(edge));
      } else {
        if (NodeRef node = TRY(context.load_node(uuid))) element = RuntimeValue(std::move(node));
      }
      if (element.is_null()) continue;
      row[element_] = std::move(element);
      row[score_] = RuntimeValue(double{score});
      return true;
    }
    return false;
  }

 private:
  Result<bool> is_in_scope(const AclScope& scope, ByteView row) const {
    if (finds_edges_) return scope.admits(TRY(wire::decode<pb::EdgeAccessProjection>(row)));
    return scope.admits(TRY(wire::decode<pb::NodeAccessProjection>(row)));
  }

  Result<std::vector<index::TextHit>> search(ExecContext& context, Row& row) {
    if (args_.size() != 3) {
      return fail(type_error(fmt::format(
          "{}(indexName, query, options) expects 3 arguments, got {}", name_, args_.size())));
    }
    const auto index =
        TRY(expect<std::string>(TRY(args_[0]->eval(row, context)), "index name", "a string"));
    const std::optional<uint8_t> field = index::resolve_field(index);
    if (!field) {
      return fail(Error(Error::kInternal, fmt::format("unknown fulltext index '{}'", index)));
    }
    const auto text =
        TRY(expect<std::string>(TRY(args_[1]->eval(row, context)), "query", "a string"));
    const auto options =
        TRY(expect<Value::Map>(TRY(args_[2]->eval(row, context)), "options", "a map"));
    const uint64_t limit = TRY(limit_in(options));
    const auto query = index::Query::parse(text);
    if (!query) {
      return fail(
          Error(Error::kInvalidArgument, "fulltext query error: " + query.error().message()));
    }

    if (!context.text_index) return fail(unsupported("no full-text index"));
    // The index may have elements that are newer than the statement's transaction, and cannot tell
    // apart groups whose names have the same access tag.
    const auto is_visible = [&](const index::TextHit& hit) -> Result<bool> {
      TRY(kept_.add(context.memory, sizeof(hit)));
      if ((hit.kind == storage::ElementKind::kEdge) != finds_edges_) return false;
      if (finds_edges_ && context.asks_all_shards) {
        return TRY(context.find_edge(hit.element)) != nullptr;
      }
      const Cf family = finds_edges_ ? Cf::kGEdge : Cf::kGNode;
      const auto row =
          TRY(context.txn.find(context.store[family], keys::uuid_key(context.shard, hit.element)));
      return row && TRY(is_in_scope(context.scope, *row));
    };
    auto hits = TRY(index::search(*context.text_index, {.field = *field,
                                                        .query = *query,
                                                        .filter = context.scope.filter(),
                                                        .limit = limit,
                                                        .admission = is_visible,
                                                        .stop = context.stop}));
    TRY(context.check_wanted());
    if (context.asks_all_shards) context.text_hits = {hits, limit};
    return hits;
  }

  const std::string_view name_;
  const bool finds_edges_;
  std::vector<ExpressionPtr> args_;
  Slot element_;
  Slot score_;
  bool has_started_ = false;
  std::vector<index::TextHit> hits_;
  KeptMemory kept_;  // of these
  size_t at_ = 0;
};

}  // namespace

bool is_fulltext_search(const plan::ProcedureCall& call) {
  return call.name == kQueryNodes || call.name == kQueryRelationships;
}

OperatorPtr make_fulltext_search(const plan::ProcedureCall& call, Slots& slots) {
  return std::make_unique<FulltextSearchOp>(call, slots);
}

}  // namespace kelbrant::exec
