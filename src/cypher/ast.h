// The syntax tree of a Cypher script: plain data, made by the parser and never changed afterwards.
//
// Every node, list and text lives in the memory of its `Script` (parser.h); whoever holds the
// script may keep pointers and views into it. Nothing here owns anything, so trees are shared, not
// copied. One operand may hang under several parents: `a < b < c` is (a < b) AND (b < c), with one
// `b`.
//
// Names and texts are views of the bytes as written, without quotes. Optional children are null.

#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <variant>

#include "base/function_ref.h"
#include "cypher/arena.h"

namespace kelbrant::cypher::ast {

struct Expr;

using Exprs = std::span<const Expr* const>;
using Names = std::span<const std::string_view>;
using OptionalName = std::optional<std::string_view>;

// Operators nest at most this deep below any expression, which bounds the stack of whoever walks
// it.
inline constexpr uint32_t kMaxExprHeight = 5000;

enum class BinOp : uint8_t {
  kAdd,
  kSub,
  kMul,
  kDiv,
  kMod,
  kPow,
  kEq,
  kNe,
  kLt,
  kLe,
  kGt,
  kGe,
  kAnd,
  kOr,
  kXor,
  kIn,
  kStartsWith,
  kEndsWith,
  kContains,
};

enum class UnaryOp : uint8_t { kNeg, kNot };

enum class Direction : uint8_t { kOut, kIn, kUndirected };

// --- Expressions ---

struct Literal {
  // `monostate` is null.
  std::variant<std::monostate, bool, int64_t, double, std::string_view> value;
};

struct Param {
  std::string_view name;  // without "$"
};

// A variable. The argument of `count(*)` is the variable "*".
struct Ident {
  std::string_view name;
};

struct Property {
  const Expr* object;
  std::string_view key;
};

struct FnCall {
  std::string_view name;  // dotted parts joined by "."
  Exprs args;
  bool distinct;
};

struct Unary {
  UnaryOp op;
  const Expr* operand;
};

struct Binary {
  const Expr* left;
  BinOp op;
  const Expr* right;
};

struct IsNull {
  const Expr* operand;
  bool negated;  // IS NOT NULL
};

// v:L1:L2, true for an element with all these labels.
struct LabelCheck {
  const Expr* operand;
  Names labels;
};

struct List {
  Exprs items;
};

struct Index {
  const Expr* base;
  const Expr* index;
};

struct Slice {
  const Expr* base;
  const Expr* from;  // optional
  const Expr* to;    // optional
};

// [var IN source WHERE filter | map]
struct ListComprehension {
  std::string_view var;
  const Expr* source;
  const Expr* filter;  // optional
  const Expr* map;     // optional
};

struct MapEntry {
  std::string_view key;
  const Expr* value;
};

// Entries in the order written; a key may be there twice.
struct Map {
  std::span<const MapEntry> entries;
};

struct Expr {
  using Variant = std::variant<Literal, Param, Ident, Property, FnCall, Unary, Binary, IsNull,
                               LabelCheck, List, Index, Slice, ListComprehension, Map>;

  Variant node;
  uint32_t height = 0;  // of the tree below; 0 for a leaf
  uint64_t size = 1;    // its nodes, a shared operand counted under each parent
};

// The payload when the expression is of this kind, else null: `as<Property>(expr)`.
template <typename T>
const T* as(const Expr& expr) {
  return std::get_if<T>(&expr.node);
}

// Makes an expression in the arena, with its height and size.
const Expr* make_expr(Arena& arena, Expr::Variant node);

// Visits the direct children, in the order written.
void for_each_child(const Expr& expr, FunctionRef<void(const Expr&)> visit);

// --- Patterns ---

struct NodePattern {
  OptionalName var;
  Names labels;
  bool label_disjunction;  // (n:A|B): any of the labels, not all
  const Expr* props;       // optional; a `Map`
};

// "*" without bounds has neither.
struct HopBounds {
  std::optional<uint32_t> min;
  std::optional<uint32_t> max;
};

struct RelPattern {
  OptionalName var;
  Names types;  // any of them
  Direction direction;
  std::optional<HopBounds> var_length;
  const Expr* props;  // optional; a `Map`
};

using PatternElement = std::variant<NodePattern, RelPattern>;

// Node, relationship, node, …, node.
struct PathPattern {
  OptionalName name;
  std::span<const PatternElement> elements;
};

using PathPatterns = std::span<const PathPattern>;

// --- Clauses ---

struct ProjectionItem {
  const Expr* expr;
  OptionalName alias;
};

struct SortKey {
  const Expr* expr;
  bool descending;
};

struct YieldItem {
  std::string_view field;
  OptionalName alias;
};

struct AssignProps {  // v = map
  std::string_view target;
  const Expr* value;
};

struct AssignProp {  // v.p = value
  const Expr* target;
  const Expr* value;
};

struct AddLabels {  // v:L1:L2
  std::string_view target;
  Names labels;
};

struct AddDynamicLabels {  // v:$(expr)
  std::string_view target;
  const Expr* param_expr;
};

using SetItem = std::variant<AssignProps, AssignProp, AddLabels, AddDynamicLabels>;

struct Match {
  bool optional;
  PathPatterns patterns;
  const Expr* where;  // optional
};

struct Merge {
  PathPattern pattern;
};

struct Create {
  PathPatterns patterns;
};

struct Set {
  std::span<const SetItem> items;
};

struct Delete {
  bool detach;
  Exprs exprs;
};

struct With {
  std::span<const ProjectionItem> items;
  bool distinct;
  const Expr* where;  // optional
  std::span<const SortKey> order_by;
  const Expr* limit;  // optional
};

struct Unwind {
  const Expr* expr;
  std::string_view alias;
};

struct Return {
  std::span<const ProjectionItem> items;
  bool distinct;
  std::span<const SortKey> order_by;
  const Expr* limit;  // optional
};

struct CallProcedure {
  std::string_view name;  // dotted parts joined by "."
  Exprs args;
  std::span<const YieldItem> yields;
};

// Whether the call stores a vector, as "db.create.setNodeVectorProperty" with a variable, a written
// property name and a value does. All other procedures only read.
bool stores_vector(const CallProcedure& call);

struct Clause;

struct CallSubqueryInTransactions {
  Names scope_vars;
  std::span<const Clause> body;
  const Expr* batch_size;
};

struct DropIndex {
  std::string_view name;
};

struct Clause {
  std::variant<Match, Merge, Create, Set, Delete, With, Unwind, Return, CallProcedure,
               CallSubqueryInTransactions, DropIndex>
      node;
};

// --- Statements ---

struct CreateIndex {
  std::string_view name;
  bool if_not_exists;
  std::string_view definition;  // the rest of the statement, its tokens joined by spaces
  bool fulltext;
};

struct Query {
  std::span<const Clause> clauses;
};

using Statement = std::variant<CreateIndex, DropIndex, Query>;

// --- Debug texts: one line, as error messages show a piece of a query ---

std::string debug(const Expr& expr);
std::string debug(const Clause& clause);

}  // namespace kelbrant::cypher::ast
