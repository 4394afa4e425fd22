#include "exec/eval/functions.h"

#include <algorithm>
#include <array>
#include <optional>
#include <string>
#include <utility>

#include <fmt/core.h>

#include "base/env.h"
#include "base/text/text.h"
#include "base/text/utf8.h"
#include "exec/eval/operators.h"
#include "exec/eval/properties.h"
#include "graph/attributes.h"
#include "graph/builtins/names.h"
#include "graph/queues/sessions.h"
#include "index/vector/cosine.h"

namespace kelbrant::exec {
namespace {

std::unexpected<Error> unexpected_argument(std::string_view function, std::string_view expected,
                                           const RuntimeValue& value) {
  return fail(
      type_error(fmt::format("{}() expects {}, got {}", function, expected, value.debug_text())));
}

Result<RuntimeValue> call_id(const Arguments& arguments) {
  const RuntimeValue value = TRY(arguments.eval(0));
  if (value.is_null()) return RuntimeValue();
  if (!value.node() && !value.edge()) return unexpected_argument("id", "a node or edge", value);
  const Uuid16& uuid = value.node() ? (*value.node())->uuid : (*value.edge())->uuid;
  return RuntimeValue(load_be<int64_t>(uuid.bytes.data()));
}

Result<RuntimeValue> call_size(const Arguments& arguments) {
  const RuntimeValue value = TRY(arguments.eval(0));
  if (value.is_null()) return RuntimeValue();
  if (value.list()) return RuntimeValue(static_cast<int64_t>(value.list()->size()));
  const auto* text = value.as<std::string>();
  if (!text) return unexpected_argument("size", "a list or string", value);
  int64_t characters = 0;
  for (std::string_view rest = *text; !rest.empty(); ++characters) take_code_point(rest);
  return RuntimeValue(characters);
}

Result<RuntimeValue::List> split(std::string_view text, std::string_view separator,
                                 const ExecContext& context) {
  // There may be a piece for each byte, and each takes a whole `RuntimeValue`.
  constexpr size_t kMostPieces = RuntimeValue::kMaxSize / sizeof(RuntimeValue);
  RuntimeValue::List pieces;
  const auto add = [&](std::string_view piece) -> Result<> {
    if (pieces.size() == kMostPieces) return fail(value_too_large());
    pieces.emplace_back(std::string(piece));
    return {};
  };
  if (separator.empty()) {
    TRY(add({}));
    while (!text.empty()) {
      const std::string_view before = text;
      take_code_point(text);
      TRY(add(before.substr(0, before.size() - text.size())));
    }
    TRY(add({}));
    return pieces;
  }
  for (size_t end; (end = TRY(find_text(text, separator, context))) != text.npos;) {
    TRY(add(text.substr(0, end)));
    text.remove_prefix(end + separator.size());
  }
  TRY(add(text));
  return pieces;
}

Result<RuntimeValue> call_split(const Arguments& arguments) {
  const RuntimeValue text = TRY(arguments.eval(0));
  const RuntimeValue separator = TRY(arguments.eval(1));
  if (!text.as<std::string>() || !separator.as<std::string>()) return RuntimeValue();
  return RuntimeValue(
      TRY(split(*text.as<std::string>(), *separator.as<std::string>(), arguments.context)));
}

template <typename Ref>
RuntimeValue list_of(std::vector<Ref> elements) {
  RuntimeValue::List list;
  list.reserve(elements.size());
  for (Ref& element : elements) list.emplace_back(std::move(element));
  return RuntimeValue(std::move(list));
}

Result<RuntimeValue> call_nodes(const Arguments& arguments) {
  const RuntimeValue value = TRY(arguments.eval(0));
  if (value.is_null()) return RuntimeValue();
  if (!value.path()) return unexpected_argument("nodes", "a path", value);
  return list_of(value.path()->nodes());
}

Result<RuntimeValue> call_relationships(const Arguments& arguments) {
  const RuntimeValue value = TRY(arguments.eval(0));
  if (value.is_null()) return RuntimeValue();
  if (!value.path()) return unexpected_argument("relationships", "a path", value);
  return list_of(value.path()->edges());
}

Result<RuntimeValue> call_labels(const Arguments& arguments) {
  const RuntimeValue value = TRY(arguments.eval(0));
  if (value.is_null()) return RuntimeValue();
  if (!value.node()) return unexpected_argument("labels", "a node", value);
  RuntimeValue::List names;
  for (const uint32_t label : (*value.node())->record.labels) {
    // Clients know the first four; all other labels stay out.
    const auto name = arguments.context.store.names().label_name(label);
    if (name && label <= graph::labels::kSaga) names.emplace_back(std::string(*name));
  }
  return RuntimeValue(std::move(names));
}

// The node at one end of the edge; null if this shard does not have it.
Result<RuntimeValue> end_of_edge(const Arguments& arguments, std::string_view function,
                                 Bytes pb::EdgeRecord::* end) {
  const RuntimeValue value = TRY(arguments.eval(0));
  if (value.is_null()) return RuntimeValue();
  if (!value.edge()) return unexpected_argument(function, "an edge", value);
  const Uuid16 uuid = TRY(bytes_to_uuid((*value.edge())->record.*end));
  NodeRef node = TRY(arguments.context.load_node(uuid));
  return node ? RuntimeValue(std::move(node)) : RuntimeValue();
}

Result<RuntimeValue> call_start_node(const Arguments& arguments) {
  return end_of_edge(arguments, "startNode", &pb::EdgeRecord::src);
}
Result<RuntimeValue> call_end_node(const Arguments& arguments) {
  return end_of_edge(arguments, "endNode", &pb::EdgeRecord::dst);
}

// The turn that came next in its session; null if there is none, or if it has not been read yet.
Result<RuntimeValue> call_next_turn(const Arguments& arguments) {
  const RuntimeValue value = TRY(arguments.eval(0));
  if (value.is_null()) return RuntimeValue();
  if (!value.node()) return unexpected_argument("nextTurn", "a node", value);
  const auto next = TRY(graph::next_turn(arguments.context.at(), (*value.node())->uuid));
  if (!next) return RuntimeValue();
  NodeRef node = TRY(arguments.context.load_node(*next));
  // One that came with reviews or a document has a node before, but no words.
  const bool is_read = node && node->record.attributes.contains(graph::kContent);
  return is_read ? RuntimeValue(std::move(node)) : RuntimeValue();
}

Result<RuntimeValue> call_to_float(const Arguments& arguments) {
  const RuntimeValue value = TRY(arguments.eval(0));
  if (value.as<double>()) return value;
  if (const auto* number = value.as<int64_t>()) return RuntimeValue(static_cast<double>(*number));
  const auto* text = value.as<std::string>();
  const std::optional<double> number = text ? parse_float(trim_white_space(*text)) : std::nullopt;
  return number ? RuntimeValue(*number) : RuntimeValue();
}

Result<RuntimeValue> call_to_string(const Arguments& arguments) {
  const RuntimeValue value = TRY(arguments.eval(0));
  if (value.is_null()) return RuntimeValue();
  return RuntimeValue(TRY(display_scalar(value)));
}

Result<RuntimeValue> call_coalesce(const Arguments& arguments) {
  for (size_t i = 0; i < arguments.size(); ++i) {
    RuntimeValue value = TRY(arguments.eval(i));
    if (!value.is_null()) return value;
  }
  return RuntimeValue();
}

Result<RuntimeValue> call_properties(const Arguments& arguments) {
  return properties(TRY(arguments.eval(0)));
}

Result<RuntimeValue> call_cosine(const Arguments& arguments) {
  if (arguments.size() != 2) {
    return fail(type_error(fmt::format("vector.similarity.cosine(a, b) expects 2 arguments, got {}",
                                       arguments.size())));
  }
  const RuntimeValue a = TRY(arguments.eval(0));
  const RuntimeValue b = TRY(arguments.eval(1));
  if (a.is_null() || b.is_null()) return RuntimeValue();
  const std::vector<float> vector_a = TRY(as_f32_vector(a));
  const std::vector<float> vector_b = TRY(as_f32_vector(b));
  const auto similarity = index::cosine_similarity(vector_a, vector_b);
  if (!similarity) {
    return fail(type_error("vector.similarity.cosine: " + similarity.error().message()));
  }
  return RuntimeValue(static_cast<double>(*similarity));
}

constexpr std::array kFunctions = {
    Function{"id", 1, call_id},
    Function{"size", 1, call_size},
    Function{"split", 2, call_split},
    Function{"nodes", 1, call_nodes},
    Function{"relationships", 1, call_relationships},
    Function{"labels", 1, call_labels},
    Function{"startNode", 1, call_start_node},
    Function{"endNode", 1, call_end_node},
    Function{"nextTurn", 1, call_next_turn},
    Function{"toFloat", 1, call_to_float},
    Function{"toString", 1, call_to_string},
    Function{"coalesce", 0, call_coalesce},
    Function{"properties", 1, call_properties},
    Function{"vector.similarity.cosine", 0, call_cosine},
};

}  // namespace

const Function* find_function(std::string_view name) {
  const auto found = std::ranges::find(kFunctions, name, &Function::name);
  return found == kFunctions.end() ? nullptr : &*found;
}

Result<RuntimeValue> load_embedding(ExecContext& context, uint8_t vector_kind,
                                    const Uuid16& element) {
  const auto vector = TRY(context.load_vector(vector_kind, element));
  if (!vector) return RuntimeValue();
  RuntimeValue::List list;
  list.reserve(vector->size());
  for (const float component : *vector) list.emplace_back(static_cast<double>(component));
  return RuntimeValue(std::move(list));
}

}  // namespace kelbrant::exec
