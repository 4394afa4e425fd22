// The operators that follow relationships from a node that the row holds.

#include <algorithm>
#include <deque>
#include <limits>
#include <unordered_map>
#include <utility>

#include "exec/eval/expression.h"
#include "exec/eval/operators.h"
#include "exec/eval/properties.h"
#include "exec/ops/binding.h"
#include "exec/ops/operators.h"
#include "graph/adjacency.h"

namespace kelbrant::exec {
namespace {

using cypher::ast::Direction;
using graph::Neighbor;

// The ids of the types that a pattern lists.
class EdgeTypes {
 public:
  EdgeTypes(cypher::ast::Names names, const ExecContext& context) {
    if (names.empty()) filters_.push_back(std::nullopt);
    for (const std::string_view name : names) {
      const uint16_t id = context.store.names().etype_id(name);
      if (std::ranges::find(filters_, id) == filters_.end()) filters_.push_back(id);
    }
  }

  // Each is a type, or nothing for all types.
  const std::vector<std::optional<uint16_t>>& filters() const { return filters_; }

  bool admits(uint32_t etype) const {
    return std::ranges::any_of(filters_, [&](auto filter) { return !filter || *filter == etype; });
  }

 private:
  std::vector<std::optional<uint16_t>> filters_;
};

// Replaces stored edges by the versions that the running script has staged.
Result<> merge_staged(const Overlay& overlay, const Uuid16& node, const EdgeTypes& etypes,
                      Direction direction, const Uuid16* other, std::vector<Neighbor>& neighbors) {
  std::erase_if(neighbors, [&](const Neighbor& stored) { return overlay.edge(stored.edge); });
  const std::vector<EdgeRef> staged = overlay.edges_at(node, other);
  for (const bool is_out : {true, false}) {
    if (direction == (is_out ? Direction::kIn : Direction::kOut)) continue;
    for (const EdgeRef& edge : staged) {
      const pb::EdgeRecord& record = edge->record;
      const bool is_loop = record.src == record.dst;
      if ((is_out ? record.src : record.dst) != node.view() || !etypes.admits(record.etype) ||
          (is_loop && !is_out && direction == Direction::kUndirected)) {
        continue;
      }
      const Uuid16 end = TRY(bytes_to_uuid(is_out ? record.dst : record.src));
      neighbors.push_back({end, edge->uuid, static_cast<uint16_t>(record.etype)});
    }
  }
  return {};
}

// The node's edges in the direction, each once. Given `other`, only those that join the two. Their
// memory is added to `kept`.
Result<std::vector<Neighbor>> collect_neighbors(ExecContext& context, const Uuid16& node,
                                                const EdgeTypes& etypes, Direction direction,
                                                const Uuid16* other, KeptMemory& kept) {
  const auto go_on = [&](uint64_t more_bytes) -> Result<> {
    TRY(context.check_wanted());
    return kept.add(context.memory, more_bytes);
  };
  std::vector<Neighbor> neighbors;
  const auto add = [&](auto expand, auto expand_pair, bool with_loops) -> Result<> {
    for (const std::optional<uint16_t> etype : etypes.filters()) {
      TRY(context.check_wanted());
      std::vector<Neighbor> found =
          TRY(other ? expand_pair(context.at(), node, *other, etype, go_on)
                    : expand(context.at(), node, etype, go_on));
      if (!with_loops) std::erase_if(found, [&](const Neighbor& one) { return one.other == node; });
      if (neighbors.empty()) {
        neighbors = std::move(found);
      } else {
        neighbors.insert(neighbors.end(), found.begin(), found.end());
      }
    }
    return {};
  };
  if (direction != Direction::kIn) TRY(add(graph::expand_out, graph::expand_out_to, true));
  if (direction != Direction::kOut) {
    // The other direction has given the loops already.
    TRY(add(graph::expand_in, graph::expand_in_from, direction == Direction::kIn));
  }
  if (!context.overlay.empty()) {
    TRY(merge_staged(context.overlay, node, etypes, direction, other, neighbors));
  }
  return neighbors;
}

struct Hop {
  EdgeRef edge;
  NodeRef node;
};

// Null if the caller may not see the edge or the node at its other end, and for copies: they are
// listed at their target alone, so patterns would find them from one end and not from the other.
Result<Hop> load_hop(ExecContext& context, const Neighbor& neighbor) {
  NodeRef node = TRY(context.load_node(neighbor.other));
  if (!node) return Hop{};
  EdgeRef edge = TRY(context.load_edge(neighbor.edge));
  if (!edge || !context.is_visible(edge->record) || TRY(context.is_copy(*edge))) return Hop{};
  return Hop{std::move(edge), std::move(node)};
}

// What both operators share: the names around a hop. The path that a hop extends is that of the hop
// before it.
struct HopNames {
  HopNames(const plan::Expand& expand, Slots& slots)
      : from(expand.from_var, true, slots),
        to(expand.to_var, expand.to_bound, slots),
        edge(expand.edge_var, expand.edge_bound, slots),
        path_before(expand.extends_path ? slots.find(*expand.path_var) : std::nullopt),
        path(expand.path_var, false, slots) {}

  // The path that ends at the start of this hop.
  Path start_path(const Row& row, const NodeRef& start) const {
    const Path* before = path_before ? row[*path_before].path() : nullptr;
    return before ? *before : Path(start);
  }

  Binding from;
  Binding to;
  Binding edge;
  std::optional<Slot> path_before;
  Binding path;
};

class ExpandOp final : public Operator {
 public:
  ExpandOp(const plan::Expand& expand, Slots& slots) : expand_(expand), names_(expand, slots) {}

  void restart() override {
    has_started_ = false;
    neighbors_ = {};
    kept_.clear();
  }

  Result<bool> next(ExecContext& context, Row& row) override {
    if (!std::exchange(has_started_, true)) TRY(start(context, row));
    while (at_ < neighbors_.size()) {
      const Neighbor& neighbor = neighbors_[at_++];
      if (!names_.edge.admits_edge(row, neighbor.edge)) continue;
      Hop hop = TRY(load_hop(context, neighbor));
      if (!hop.edge) continue;
      if (names_.path.is_new()) {
        names_.path.bind(row,
                         RuntimeValue(names_.start_path(row, start_).extended(hop.edge, hop.node)));
      }
      names_.edge.bind(row, RuntimeValue(std::move(hop.edge)));
      names_.to.bind(row, RuntimeValue(std::move(hop.node)));
      return true;
    }
    return false;
  }

 private:
  Result<> start(ExecContext& context, const Row& row) {
    at_ = 0;
    start_ = TRY(names_.from.bound_node(row));
    if (!start_) return {};
    NodeRef end;
    if (expand_.to_bound) {
      end = TRY(names_.to.bound_node(row));
      if (!end) return {};
    }
    neighbors_ = TRY(collect_neighbors(context, start_->uuid, EdgeTypes(expand_.etypes, context),
                                       expand_.direction, end ? &end->uuid : nullptr, kept_));
    return {};
  }

  const plan::Expand& expand_;
  const HopNames names_;
  bool has_started_ = false;
  NodeRef start_;
  std::vector<Neighbor> neighbors_;
  KeptMemory kept_;  // of these
  size_t at_ = 0;
};

// Breadth first, so the shortest paths come first. A path never takes an edge twice.
class VarLenExpandOp final : public Operator {
 public:
  VarLenExpandOp(const plan::Expand& expand, Slots& slots)
      : expand_(expand),
        names_(expand, slots),
        min_(expand.var_length->min.value_or(1)),
        max_(expand.var_length->max.value_or(std::numeric_limits<uint64_t>::max())) {
    if (!expand.each) return;
    each_slot_ = slots.bind(expand.each_var);
    each_ = compile(*expand.each, slots);
  }

  void restart() override {
    has_started_ = false;
    queue_.clear();
    to_extend_.reset();
    hops_.clear();
    kept_.clear();
  }

  Result<bool> next(ExecContext& context, Row& row) override {
    if (!std::exchange(has_started_, true)) TRY(start(context, row));
    while (true) {
      // A path is extended only when more rows than itself are asked for.
      if (const auto path = std::exchange(to_extend_, std::nullopt))
        TRY(extend(context, row, *path));
      if (queue_.empty()) return false;
      to_extend_ = std::move(queue_.front());
      queue_.pop_front();
      if (TRY(bind(row, *to_extend_))) return true;
    }
  }

 private:
  static constexpr size_t kMaxPaths = 1'000'000;
  static constexpr uint64_t kBytesPerPath = 96;  // beside what it shares with others

  Result<> start(const ExecContext& context, const Row& row) {
    const NodeRef start = TRY(names_.from.bound_node(row));
    if (!start) return {};
    etypes_.emplace(expand_.etypes, context);
    queue_.push_back(names_.start_path(row, start));
    start_length_ = queue_.front().length();
    paths_ = 0;
    return {};
  }

  // How many hops of the path this operator has added.
  size_t depth_of(const Path& path) const { return path.length() - start_length_; }

  Result<> extend(ExecContext& context, Row& row, const Path& path) {
    const size_t depth = depth_of(path);
    if (depth >= max_) return {};
    // The first path that goes on from a node has not been there before, so that of the node's
    // edges it can have taken only the one by which it came.
    const bool is_first = !hops_.contains(path.end()->uuid);
    const size_t suspects = is_first ? std::min<size_t>(depth, 1) : depth;
    for (const Hop& hop : *TRY(hops_of(context, row, path.end()->uuid))) {
      TRY(context.check_wanted());
      if (path.has_edge(hop.edge->uuid, suspects)) continue;
      if (++paths_ > kMaxPaths) {
        return fail(unsupported("variable-length expansion exceeds 1000000 paths"));
      }
      TRY(kept_.add(context.memory, kBytesPerPath));
      queue_.push_back(path.extended(hop.edge, hop.node));
    }
    return {};
  }

  // Cached, because many paths pass through the same nodes.
  Result<const std::vector<Hop>*> hops_of(ExecContext& context, Row& row, const Uuid16& node) {
    const auto [known, is_new] = hops_.try_emplace(node);
    if (is_new) {
      KeptMemory of_neighbors;
      for (const Neighbor& neighbor : TRY(collect_neighbors(
               context, node, *etypes_, expand_.direction, nullptr, of_neighbors))) {
        TRY(context.check_wanted());
        Hop hop = TRY(load_hop(context, neighbor));
        if (!hop.edge) continue;
        if (each_) {
          row[each_slot_] = RuntimeValue(hop.edge);
          if (!TRY(holds(*each_, row, context))) continue;
        }
        TRY(kept_.add(context.memory, memory_of(*hop.edge) + memory_of(*hop.node)));
        known->second.push_back(std::move(hop));
      }
    }
    return &known->second;
  }

  Result<bool> bind(Row& row, const Path& path) const {
    const size_t depth = depth_of(path);
    if (depth < min_) return false;
    if (!TRY(names_.to.admits_node(row, path.end()->uuid))) return false;
    if (names_.edge.value(row)) {
      RuntimeValue::List list;
      for (EdgeRef& edge : path.last_edges(depth)) list.emplace_back(std::move(edge));
      RuntimeValue edges(std::move(list));
      if (names_.edge.is_bound() && !values_equal(edges, *names_.edge.value(row))) return false;
      names_.edge.bind(row, std::move(edges));
    }
    names_.to.bind(row, RuntimeValue(path.end()));
    names_.path.bind(row, RuntimeValue(path));
    return true;
  }

  const plan::Expand& expand_;
  const HopNames names_;
  const uint64_t min_;
  const uint64_t max_;
  ExpressionPtr each_;  // null: any relationship will do
  Slot each_slot_ = 0;

  bool has_started_ = false;
  std::optional<EdgeTypes> etypes_;
  size_t start_length_ = 0;  // of the path that this one extends
  std::deque<Path> queue_;
  std::optional<Path> to_extend_;  // the one last taken from the queue
  size_t paths_ = 0;
  std::unordered_map<Uuid16, std::vector<Hop>> hops_;
  KeptMemory kept_;  // of the hops and the paths
};

}  // namespace

OperatorPtr make(const plan::Expand& expand, Slots& slots) {
  if (expand.var_length) return std::make_unique<VarLenExpandOp>(expand, slots);
  return std::make_unique<ExpandOp>(expand, slots);
}

}  // namespace kelbrant::exec
