// Compiles syntax trees to expressions. Internal to eval/: aggregate.cc overrides it for what
// surrounds aggregate calls. Others call `compile` (expression.h).

#pragma once

#include "exec/eval/expression.h"

namespace kelbrant::exec {

class Compiler {
 public:
  explicit Compiler(Slots& slots) : slots_(slots) {}
  virtual ~Compiler() = default;

  virtual ExpressionPtr compile(const cypher::ast::Expr& expr);

 protected:
  // The value of a slot; `name` is for the error when it is not bound.
  static ExpressionPtr variable(Slot slot, std::string_view name);
  // Fails whenever it is evaluated.
  static ExpressionPtr failure(Error error);

  Slots& slots_;

 private:
  ExpressionPtr optional(const cypher::ast::Expr* expr) { return expr ? compile(*expr) : nullptr; }
  std::vector<ExpressionPtr> all(cypher::ast::Exprs exprs);

  ExpressionPtr make(const cypher::ast::Literal& literal);
  ExpressionPtr make(const cypher::ast::Param& param);
  ExpressionPtr make(const cypher::ast::Ident& ident);
  ExpressionPtr make(const cypher::ast::Property& property);
  ExpressionPtr make(const cypher::ast::FnCall& call);
  ExpressionPtr make(const cypher::ast::Unary& unary);
  ExpressionPtr make(const cypher::ast::Binary& binary);
  ExpressionPtr make(const cypher::ast::IsNull& test);
  ExpressionPtr make(const cypher::ast::LabelCheck& check);
  ExpressionPtr make(const cypher::ast::List& list);
  ExpressionPtr make(const cypher::ast::Index& index);
  ExpressionPtr make(const cypher::ast::Slice& slice);
  ExpressionPtr make(const cypher::ast::ListComprehension& comprehension);
  ExpressionPtr make(const cypher::ast::Map& map);
};

}  // namespace kelbrant::exec
