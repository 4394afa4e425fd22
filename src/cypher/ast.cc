#include "cypher/ast.h"

#include <algorithm>

namespace kelbrant::cypher::ast {

namespace {

struct ChildVisitor {
  FunctionRef<void(const Expr&)> visit;

  void optional(const Expr* child) {
    if (child != nullptr) visit(*child);
  }
  void all(Exprs children) {
    for (const Expr* child : children) visit(*child);
  }

  void operator()(const Literal&) {}
  void operator()(const Param&) {}
  void operator()(const Ident&) {}
  void operator()(const Property& e) { visit(*e.object); }
  void operator()(const FnCall& e) { all(e.args); }
  void operator()(const Unary& e) { visit(*e.operand); }
  void operator()(const Binary& e) {
    visit(*e.left);
    visit(*e.right);
  }
  void operator()(const IsNull& e) { visit(*e.operand); }
  void operator()(const LabelCheck& e) { visit(*e.operand); }
  void operator()(const List& e) { all(e.items); }
  void operator()(const Index& e) {
    visit(*e.base);
    visit(*e.index);
  }
  void operator()(const Slice& e) {
    visit(*e.base);
    optional(e.from);
    optional(e.to);
  }
  void operator()(const ListComprehension& e) {
    visit(*e.source);
    optional(e.filter);
    optional(e.map);
  }
  void operator()(const Map& e) {
    for (const MapEntry& entry : e.entries) visit(*entry.value);
  }
};

}  // namespace

void for_each_child(const Expr& expr, FunctionRef<void(const Expr&)> visit) {
  std::visit(ChildVisitor{visit}, expr.node);
}

const Expr* make_expr(Arena& arena, Expr::Variant node) {
  Expr* expr = arena.make(Expr{.node = node});
  for_each_child(*expr, [&](const Expr& child) {
    expr->height = std::max(expr->height, child.height + 1);
    expr->size += child.size;
  });
  return expr;
}

bool stores_vector(const CallProcedure& call) {
  if (call.name != "db.create.setNodeVectorProperty" &&
      call.name != "db.create.setRelationshipVectorProperty") {
    return false;
  }
  if (call.args.size() != 3 || as<Ident>(*call.args[0]) == nullptr) return false;
  const auto* property = as<Literal>(*call.args[1]);
  return property != nullptr && std::holds_alternative<std::string_view>(property->value);
}

}  // namespace kelbrant::cypher::ast
