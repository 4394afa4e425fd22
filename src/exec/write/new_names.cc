#include "exec/write/new_names.h"

#include <variant>

#include "exec/ops/operators.h"
#include "exec/write/write_run.h"

namespace kelbrant::exec {
namespace {

namespace ast = cypher::ast;

class Collector {
 public:
  // Recursion is only for clauses that are nested in another one.
  void add_all(const plan::Node& root) {
    for (const plan::Node* node = &root; node; node = input_of(*node)) {
      std::visit([this](const auto& content) { add(content); }, node->node);
    }
  }

  NewNames names;

 private:
  void add(const plan::Chain& chain) { add_all(*chain.next); }
  void add(const plan::ChunkedSubquery& call) {
    if (call.body) add_all(*call.body);
  }
  void add(const plan::CreateOps& create) {
    for (const ast::PathPattern& pattern : create.patterns) {
      for (const ast::PatternElement& element : pattern.elements) {
        std::visit([this](const auto& content) { add(content); }, element);
      }
    }
  }
  void add(const plan::MergeNode& merge) { add(merge.pattern); }
  void add(const plan::MergeEdge& merge) { add(merge.rel); }
  void add(const plan::SetOps& set) {
    for (const ast::SetItem& item : set.items) {
      if (const auto* labels = std::get_if<ast::AddLabels>(&item)) add(labels->labels);
    }
  }
  template <typename T>
  void add(const T&) {}

  void add(const ast::NodePattern& node) { add(node.labels); }
  void add(const ast::RelPattern& rel) {
    if (!rel.types.empty()) names.etypes.push_back(rel.types.front());
  }
  void add(ast::Names labels) {
    if (labels.size() > WriteRun::kMostLabels) return;  // no record can have them
    names.labels.insert(names.labels.end(), labels.begin(), labels.end());
  }
};

}  // namespace

NewNames names_in(std::span<const cypher::LogicalPlan> statements) {
  Collector collector;
  for (const cypher::LogicalPlan& statement : statements) collector.add_all(*statement.root);
  return std::move(collector.names);
}

}  // namespace kelbrant::exec
