#include "exec/value.h"

#include <algorithm>
#include <bit>
#include <limits>

#include <fmt/core.h>

#include "storage/record_memory.h"
#include "wire/codec.h"

namespace kelbrant::exec {

uint64_t memory_of(const Node& node) { return sizeof(Uuid16) + storage::memory_of(node.record); }
uint64_t memory_of(const Edge& edge) { return sizeof(Uuid16) + storage::memory_of(edge.record); }

// A linked list from the end of a path to its start.
struct Path::Step {
  Step(std::shared_ptr<const Step> before, EdgeRef edge, NodeRef node)
      : before(std::move(before)),
        edge(std::move(edge)),
        node(std::move(node)),
        length(this->before ? this->before->length + 1 : 0) {}

  // A loop, because recursion over a long path would overflow the stack.
  ~Step() {
    while (before && before.use_count() == 1) before = std::move(before->before);
  }

  uint64_t memory() const {
    return sizeof(Step) + memory_of(*node) + (edge ? memory_of(*edge) : 0);
  }

  mutable std::shared_ptr<const Step> before;  // null at the start
  EdgeRef edge;                                // likewise
  NodeRef node;
  size_t length;
};

Path::Path(NodeRef start)
    : last_(std::make_shared<const Step>(nullptr, nullptr, std::move(start))) {}

Path Path::extended(EdgeRef edge, NodeRef node) const {
  return Path(std::make_shared<const Step>(last_, std::move(edge), std::move(node)));
}

size_t Path::length() const { return last_->length; }
const NodeRef& Path::end() const { return last_->node; }

bool Path::has_edge(const Uuid16& edge, size_t count) const {
  for (const Step* step = last_.get(); count > 0; step = step->before.get(), --count) {
    if (step->edge->uuid == edge) return true;
  }
  return false;
}

uint64_t Path::memory() const { return last_->memory(); }

uint64_t Path::memory_of_all_hops() const {
  uint64_t bytes = 0;
  for (const Step* step = last_.get(); step; step = step->before.get()) bytes += step->memory();
  return bytes;
}

std::vector<NodeRef> Path::nodes() const {
  std::vector<NodeRef> nodes(length() + 1);
  const Step* step = last_.get();
  for (size_t i = nodes.size(); i > 0; step = step->before.get()) nodes[--i] = step->node;
  return nodes;
}

std::vector<EdgeRef> Path::last_edges(size_t count) const {
  std::vector<EdgeRef> edges(count);
  const Step* step = last_.get();
  for (size_t i = count; i > 0; step = step->before.get()) edges[--i] = step->edge;
  return edges;
}

namespace {

struct Extent {
  // Adds a nested value.
  void add(const Extent& inside) {
    depth = std::max(depth, inside.depth + 1);
    size = std::min(size + inside.size, std::numeric_limits<uint64_t>::max() / 2);
  }

  uint32_t depth = 0;
  uint64_t size = sizeof(RuntimeValue);
};

Extent extent_of(const Value& value) {
  Extent extent;
  if (const auto* list = value.get_if<Value::List>()) {
    extent.depth = 1;
    for (const Value& item : *list) extent.add(extent_of(item));
  } else if (const auto* map = value.get_if<Value::Map>()) {
    extent.depth = 1;
    for (const auto& [key, item] : *map) {
      extent.add(extent_of(item));
      extent.size += sizeof key + key.size();
    }
  } else if (const auto* text = value.get_if<std::string>()) {
    extent.size += text->size();
  }
  return extent;
}

}  // namespace

RuntimeValue::RuntimeValue(List list) {
  Extent extent{.depth = 1};
  for (const RuntimeValue& item : list) extent.add({item.depth(), item.size()});
  content_ = std::make_shared<const Nested<List>>(std::move(list), extent.depth, extent.size);
}

RuntimeValue::RuntimeValue(Value value) {
  constexpr size_t kLongText = 4 << 10;
  const auto* text = value.get_if<std::string>();
  if (value.kind() == Value::Kind::kNull) return;
  if (auto* items = std::get_if<Value::List>(&value.variant())) {
    List list;
    list.reserve(items->size());
    for (Value& item : *items) list.emplace_back(std::move(item));
    *this = RuntimeValue(std::move(list));
  } else if (value.kind() == Value::Kind::kMap || (text && text->size() > kLongText)) {
    const Extent extent = extent_of(value);
    content_ = std::make_shared<const Nested<Value>>(std::move(value), extent.depth, extent.size);
  } else {
    content_ = std::move(value);
  }
}

uint32_t RuntimeValue::depth() const {
  if (const auto* list = std::get_if<SharedList>(&content_)) return (*list)->depth;
  const auto* shared = std::get_if<SharedScalar>(&content_);
  return shared ? (*shared)->depth : 0;
}

uint64_t RuntimeValue::size() const {
  if (const auto* list = std::get_if<SharedList>(&content_)) return (*list)->size;
  if (const auto* shared = std::get_if<SharedScalar>(&content_)) return (*shared)->size;
  const auto* text = as<std::string>();
  return sizeof(RuntimeValue) + (text ? text->size() : 0);
}

uint64_t RuntimeValue::memory() const {
  if (node()) return sizeof(RuntimeValue) + memory_of(**node());
  if (edge()) return sizeof(RuntimeValue) + memory_of(**edge());
  if (path()) return sizeof(RuntimeValue) + path()->memory();
  if (!list()) return size();
  uint64_t bytes = sizeof(RuntimeValue);
  for (const RuntimeValue& item : *list()) bytes += item.memory();
  return bytes;
}

uint64_t RuntimeValue::memory_in_answer() const {
  if (path()) return sizeof(RuntimeValue) + path()->memory_of_all_hops();
  if (!list()) return memory();
  uint64_t bytes = sizeof(RuntimeValue);
  for (const RuntimeValue& item : *list()) bytes += item.memory_in_answer();
  return bytes;
}

bool RuntimeValue::shares_content_with(const RuntimeValue& other) const {
  const auto same = [&]<typename Ref>(const Ref* mine) {
    const auto* theirs = std::get_if<Ref>(&other.content_);
    return theirs && *theirs == *mine;
  };
  if (node()) return same(node());
  if (edge()) return same(edge());
  if (const auto* list = std::get_if<SharedList>(&content_)) return same(list);
  const auto* shared = std::get_if<SharedScalar>(&content_);
  return shared && same(shared);
}

std::optional<Value> RuntimeValue::to_value() const {
  if (is_null()) return Value();
  if (const Value* value = scalar()) return *value;
  if (!list()) return std::nullopt;
  Value::List values;
  values.reserve(list()->size());
  for (const RuntimeValue& item : *list()) {
    std::optional<Value> value = item.to_value();
    if (!value) return std::nullopt;
    values.push_back(*std::move(value));
  }
  return Value(std::move(values));
}

namespace {

template <typename Items, typename Text>
std::string joined(const Items& items, Text text) {
  std::string joined;
  for (const auto& item : items) {
    if (!joined.empty()) joined += ", ";
    joined += text(item);
  }
  return joined;
}

template <typename Element>
std::string pair_text(const std::shared_ptr<const Element>& element) {
  return fmt::format("({}, {})", element->uuid.debug_text(), wire::debug_text(element->record));
}

template <typename Element>
std::string element_text(std::string_view kind, const Element& element) {
  return fmt::format("{} {{ uuid: {}, record: {} }}", kind, element.uuid.debug_text(),
                     wire::debug_text(element.record));
}

}  // namespace

std::string RuntimeValue::debug_text() const {
  // The text may be many times as long as the value.
  constexpr uint64_t kMostShown = 64 << 10;
  if (size() > kMostShown) return fmt::format("a value of {} KiB", size() >> 10);
  switch (kind()) {
    case Kind::kNull:
    case Kind::kUnbound:
      return "Null";
    case Kind::kScalar:
      return fmt::format("Scalar({})", scalar()->debug_text());
    case Kind::kNode:
      return element_text("Node", **node());
    case Kind::kEdge:
      return element_text("Edge", **edge());
    case Kind::kPath:
      return fmt::format("Path {{ nodes: [{}], edges: [{}] }}",
                         joined(path()->nodes(), pair_text<Node>),
                         joined(path()->edges(), pair_text<Edge>));
    case Kind::kList:
      return fmt::format("List([{}])", joined(*list(), [](const RuntimeValue& item) {
                           return item.debug_text();
                         }));
  }
  fatal("a runtime value has a kind");
}

namespace {

// Neither byte occurs in UTF-8, so no text can pass for a separator.
constexpr char kEndOfItem = '\xfe';
constexpr char kEndOfNodes = '\xff';

}  // namespace

void encode_value_key(const Value& value, Bytes& out) {
  out.push_back(static_cast<char>(value.kind()));
  switch (value.kind()) {
    case Value::Kind::kNull:
      break;
    case Value::Kind::kBool:
      out.push_back(*value.get_if<bool>() ? 1 : 0);
      break;
    case Value::Kind::kInt:
      append_be(out, *value.get_if<int64_t>());
      break;
    case Value::Kind::kFloat:
      append_be(out, std::bit_cast<uint64_t>(*value.get_if<double>()));
      break;
    case Value::Kind::kString:
      out += *value.get_if<std::string>();
      break;
    case Value::Kind::kTimestamp:
      append_be(out, value.get_if<storage::Timestamp>()->us);
      break;
    case Value::Kind::kList:
      for (const Value& item : *value.get_if<Value::List>()) {
        encode_value_key(item, out);
        out.push_back(kEndOfItem);
      }
      break;
    case Value::Kind::kMap:
      for (const auto& [key, entry] : *value.get_if<Value::Map>()) {
        out += key;
        out.push_back('\0');
        encode_value_key(entry, out);
        out.push_back(kEndOfItem);
      }
      break;
  }
}

void encode_key(const RuntimeValue& value, Bytes& out) {
  switch (value.kind()) {
    case RuntimeValue::Kind::kNull:
    case RuntimeValue::Kind::kUnbound:
      out.push_back(0);
      break;
    case RuntimeValue::Kind::kNode:
      out.push_back(1);
      out += (*value.node())->uuid.view();
      break;
    case RuntimeValue::Kind::kEdge:
      out.push_back(2);
      out += (*value.edge())->uuid.view();
      break;
    case RuntimeValue::Kind::kPath:
      out.push_back(3);
      for (const NodeRef& node : value.path()->nodes()) out += node->uuid.view();
      out.push_back(kEndOfNodes);
      for (const EdgeRef& edge : value.path()->edges()) out += edge->uuid.view();
      break;
    case RuntimeValue::Kind::kList:
      out.push_back(4);
      for (const RuntimeValue& item : *value.list()) {
        encode_key(item, out);
        out.push_back(kEndOfItem);
      }
      break;
    case RuntimeValue::Kind::kScalar:
      out.push_back(5);
      encode_value_key(*value.scalar(), out);
      break;
  }
}

}  // namespace kelbrant::exec
