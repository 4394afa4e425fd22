#include <string>
#include <utility>
#include <vector>

#include <fmt/core.h>

#include "exec/ops/operators.h"

namespace kelbrant::exec {
namespace {

struct Built {
  OperatorPtr op;
  Below writes = Below::kReads;  // whether it changes the graph
};

template <typename T>
concept Leaf = requires(const T& node, Slots& slots) { make(node, slots); };

template <typename T>
concept WithInput = requires(const T& node) { node.input; };

class Builder {
 public:
  Builder(Slots& slots, const WriteClauses* writes) : slots_(slots), writes_(writes) {}

  // A statement may have thousands of clauses, so recursion is only for those nested in another
  // one: it would overflow the stack.
  Result<Built> build(const plan::Node& root) {
    std::vector<const plan::Node*> nodes;
    for (const plan::Node* node = &root; node; node = input_of(*node)) nodes.push_back(node);
    Built built;
    for (; !nodes.empty(); nodes.pop_back()) {
      const plan::Node& node = *nodes.back();
      built = TRY(std::visit(
          [&](const auto& content) { return add(node, content, std::move(built)); }, node.node));
    }
    return built;
  }

 private:
  template <Leaf T>
  Result<Built> add(const plan::Node&, const T& leaf, Built) {
    return Built{make(leaf, slots_)};
  }

  Result<Built> add(const plan::Node&, const plan::Filter& filter, Built input) {
    return Built{make(filter, std::move(input.op), slots_), input.writes};
  }
  Result<Built> add(const plan::Node&, const plan::Project& project, Built input) {
    return Built{make(project, std::move(input.op), slots_), input.writes};
  }
  Result<Built> add(const plan::Node&, const plan::Sort& sort, Built input) {
    return Built{make(sort, std::move(input.op), input.writes, slots_), input.writes};
  }
  Result<Built> add(const plan::Node&, const plan::Limit& limit, Built input) {
    return Built{make(limit, std::move(input.op), input.writes, slots_), input.writes};
  }
  Result<Built> add(const plan::Node&, const plan::Unwind& unwind, Built input) {
    return Built{make(unwind, std::move(input.op), slots_), input.writes};
  }
  Result<Built> add(const plan::Node& node, const plan::Aggregate& aggregate, Built input) {
    if (input.writes == Below::kWrites) return over_writes(node);
    return Built{make(aggregate, std::move(input.op), slots_)};
  }
  Result<Built> add(const plan::Node& node, const plan::Optional& optional, Built input) {
    Built pattern = TRY(build(*optional.pattern));
    if (input.writes == Below::kWrites || pattern.writes == Below::kWrites)
      return over_writes(node);
    return Built{make(optional, std::move(input.op), std::move(pattern.op), slots_)};
  }
  Result<Built> add(const plan::Node&, const plan::Chain& chain, Built input) {
    if (!chain.input) return build(*chain.next);
    if (is_write(*chain.next)) return write(*chain.next, std::move(input.op));
    Built next = TRY(build(*chain.next));
    if (next.writes == Below::kWrites) return over_writes(*chain.next);
    return Built{make_chain(std::move(input.op), std::move(next.op)), input.writes};
  }

  // All other plan nodes write.
  template <typename T>
  Result<Built> add(const plan::Node& node, const T&, Built) {
    return write(node, nullptr);
  }

  static bool is_write(const plan::Node& node) {
    return std::visit([]<typename T>(const T&) { return !Leaf<T> && !WithInput<T>; }, node.node);
  }

  Result<Built> write(const plan::Node& node, OperatorPtr input) {
    if (!writes_) return fail(unsupported("not a read operator: " + plan::debug(node)));
    return Built{make_write(TRY((*writes_)(node, slots_)), std::move(input)), Below::kWrites};
  }

  static std::unexpected<Error> over_writes(const plan::Node& node) {
    const std::string text = plan::debug(node);
    return fail(unsupported(
        fmt::format("write execution over {}: what reads behind a clause that writes needs a "
                    "statement of its own, after a semicolon",
                    text.substr(0, text.find(' ')))));
  }

  Slots& slots_;
  const WriteClauses* const writes_;
};

}  // namespace

const plan::Node* input_of(const plan::Node& node) {
  return std::visit(
      []<typename T>(const T& content) -> const plan::Node* {
        if constexpr (WithInput<T>) return content.input;
        return nullptr;
      },
      node.node);
}

Result<OperatorPtr> build(const plan::Node& root, Slots& slots, const WriteClauses* writes) {
  return TRY(Builder(slots, writes).build(root)).op;
}

}  // namespace kelbrant::exec
