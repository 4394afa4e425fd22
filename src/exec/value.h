// What Cypher computes with: property values, and the elements of the graph with their records.
// Nodes, relationships, paths, lists, maps and long texts are immutable and shared, so a value is
// cheap to copy.

#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <variant>
#include <vector>

#include "base/bytes.h"
#include "storage/ids.h"
#include "storage/pvalue.h"
#include "storage/value.h"
#include "wire/pb/records.h"

namespace kelbrant::exec {

using storage::Uuid16;
using storage::Value;

struct Node {
  Uuid16 uuid;
  pb::NodeRecord record;
};

struct Edge {
  Uuid16 uuid;
  pb::EdgeRecord record;
};

using NodeRef = std::shared_ptr<const Node>;
using EdgeRef = std::shared_ptr<const Edge>;

uint64_t memory_of(const Node& node);
uint64_t memory_of(const Edge& edge);

// Nodes joined by edges. Paths that begin alike share that beginning.
class Path {
 public:
  explicit Path(NodeRef start);

  // This path and one more hop.
  Path extended(EdgeRef edge, NodeRef node) const;

  size_t length() const;  // in edges
  const NodeRef& end() const;
  // Whether the edge is among the last `count` ones.
  bool has_edge(const Uuid16& edge, size_t count) const;

  // In path order. There is one node more than edges.
  std::vector<NodeRef> nodes() const;
  std::vector<EdgeRef> edges() const { return last_edges(length()); }
  std::vector<EdgeRef> last_edges(size_t count) const;

  // Only that of the last hop: the others are shared with the paths that begin alike.
  uint64_t memory() const;
  uint64_t memory_of_all_hops() const;

 private:
  struct Step;

  explicit Path(std::shared_ptr<const Step> last) : last_(std::move(last)) {}

  std::shared_ptr<const Step> last_;
};

class RuntimeValue {
 public:
  using List = std::vector<RuntimeValue>;

  enum class Kind : uint8_t {
    kNull,
    kScalar,
    kNode,
    kEdge,
    kPath,
    kList,
    // A place of a row that no clause has filled. Expressions fail on it and never yield it.
    kUnbound,
  };

  // Null.
  RuntimeValue() = default;

  // A null becomes `kNull` and a list `kList`, at any depth of lists, so `kScalar` is never either.
  explicit RuntimeValue(Value value);

  // A template, so that no pointer converts to a bool.
  template <std::same_as<bool> Bool>
  explicit RuntimeValue(Bool value) : content_(Value(value)) {}
  explicit RuntimeValue(int64_t value) : content_(Value(value)) {}
  explicit RuntimeValue(double value) : content_(Value(value)) {}
  explicit RuntimeValue(std::string value) : RuntimeValue(Value(std::move(value))) {}
  explicit RuntimeValue(storage::Timestamp value) : content_(Value(value)) {}
  explicit RuntimeValue(NodeRef node) : content_(std::move(node)) {}
  explicit RuntimeValue(EdgeRef edge) : content_(std::move(edge)) {}
  explicit RuntimeValue(Path path) : content_(std::move(path)) {}
  explicit RuntimeValue(List list);

  static RuntimeValue unbound() {
    RuntimeValue value;
    value.content_ = Unbound{};
    return value;
  }

  Kind kind() const {
    const size_t index = content_.index();
    return index == kSharedIndex ? Kind::kScalar : static_cast<Kind>(index);
  }
  bool is_null() const { return kind() == Kind::kNull; }

  // Null pointers if the value is of another kind.
  const Value* scalar() const {
    const auto* shared = std::get_if<SharedScalar>(&content_);
    return shared ? &(*shared)->content : std::get_if<Value>(&content_);
  }
  const NodeRef* node() const { return std::get_if<NodeRef>(&content_); }
  const EdgeRef* edge() const { return std::get_if<EdgeRef>(&content_); }
  const Path* path() const { return std::get_if<Path>(&content_); }
  const List* list() const {
    const auto* list = std::get_if<SharedList>(&content_);
    return list ? &(*list)->content : nullptr;
  }
  // The content of a scalar: `value.as<std::string>()`.
  template <typename T>
  const T* as() const {
    const Value* value = scalar();
    return value ? value->get_if<T>() : nullptr;
  }

  // How many lists and maps lie inside each other. No stored record, answer or column of a row
  // nests deeper than `kMaxDepth`, so recursion over values cannot overflow the stack.
  uint32_t depth() const;
  static constexpr uint32_t kMaxDepth = storage::kMaxValueDepth;

  // Roughly the bytes of the value written out. Content that lists share counts each time: `WITH
  // [x, x] AS x` twenty times over has the size of a million values, although it holds twenty.
  // Neither a text nor any column of a row is larger than `kMaxSize`.
  uint64_t size() const;
  static constexpr uint64_t kMaxSize = 256 << 20;

  // Roughly the bytes that it keeps in memory, with the records of its elements.
  uint64_t memory() const;
  // The same, but for an answer, where every path is written out in full.
  uint64_t memory_in_answer() const;
  bool shares_content_with(const RuntimeValue& other) const;

  // Nothing for nodes, edges and paths, and for lists that contain one.
  std::optional<Value> to_value() const;

  // As error messages show it: `Scalar(Int(5))`, `List([Null])`, `Node { uuid: …, record: … }`.
  std::string debug_text() const;

 private:
  struct Null {};
  struct Unbound {};

  template <typename Content>
  struct Nested {
    Content content;
    uint32_t depth;
    uint64_t size;
  };
  using SharedList = std::shared_ptr<const Nested<List>>;
  using SharedScalar = std::shared_ptr<const Nested<Value>>;

  // In the order of `Kind`, and at the end the scalars that may be large: maps and long texts.
  static constexpr size_t kSharedIndex = 7;
  std::variant<Null, Value, NodeRef, EdgeRef, Path, SharedList, Unbound, SharedScalar> content_;
};

// Appends a key that is equal for the same values, for DISTINCT, groups and merged results. An
// integer and a float of the same number have different keys. Keys do not sort as the values do.
void encode_key(const RuntimeValue& value, Bytes& out);
void encode_value_key(const Value& value, Bytes& out);

}  // namespace kelbrant::exec
