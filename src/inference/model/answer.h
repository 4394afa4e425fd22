// Structured answers as C++ types. A type describes itself once; its schema, which the model gets,
// its decoder and its encoder all come from that:
//
//   struct Person {
//     std::string name;
//     std::optional<int64_t> age;  // null for "none"
//     static constexpr std::string_view kName = "Person";
//     static constexpr auto fields() {
//       return std::tuple(field("name", &Person::name), field("age", &Person::age));
//     }
//   };
//
//   Result<Person> person = structured<Person>(backend, request, options);
//
// Fields are texts, numbers, booleans, such types, and vectors or optionals of them. A type with a
// `kDescription`, and a field with a third argument, tell the model what they are for.
//
// Models that no server holds to a schema keep to it only roughly, and so does what reads them: of
// what surrounds the JSON nothing counts, "3" is 3, a list needs no object around it, and what fits
// into no list is left out of it. The same types describe what is stored, which has to fit exactly.

#pragma once

#include <concepts>
#include <limits>
#include <optional>
#include <string>
#include <string_view>
#include <tuple>
#include <type_traits>
#include <utility>
#include <vector>

#include <fmt/core.h>

#include "base/log.h"
#include "inference/model/backend.h"
#include "inference/model/json.h"

namespace kelbrant::inference {

template <typename Owner, typename T>
struct AnswerField {
  std::string_view name;
  T Owner::* member;
  std::string_view description = {};
  bool has_default = false;
};

template <typename Owner, typename T>
constexpr AnswerField<Owner, T> field(std::string_view name, T Owner::* member,
                                      std::string_view description = {}) {
  return {name, member, description};
}

// A field that keeps its default value if the answer leaves it out.
template <typename Owner, typename T>
constexpr AnswerField<Owner, T> field_with_default(std::string_view name, T Owner::* member,
                                                   std::string_view description = {}) {
  return {name, member, description, true};
}

template <typename T>
concept Answer = requires {
  { T::kName } -> std::convertible_to<std::string_view>;
  T::fields();
};

namespace detail {

template <typename T>
struct AnswerPart;

template <typename T>
OrderedJson schema_of() {
  return AnswerPart<T>::schema();
}

// The error names the place: "people[1].age: expected an integer".
using Decoded = kelbrant::Result<void, std::string>;

struct Place {
  std::string name;
  bool is_of_model = false;  // and so read for what it means

  Place item(size_t number) const { return {fmt::format("{}[{}]", name, number), is_of_model}; }
  Place member(std::string_view its_name) const {
    return {name.empty() ? std::string(its_name) : fmt::format("{}.{}", name, its_name),
            is_of_model};
  }
};

// Of a number or a truth value that a model has written as a text, and of 3.0 for 3, what it means.
// Anything else as it is.
Json meant(const Json& value);

template <typename T>
Decoded decode(const Json& value, T& out, const Place& place) {
  if constexpr (std::is_arithmetic_v<T>) {
    if (place.is_of_model) return AnswerPart<T>::decode(meant(value), out, place);
  }
  return AnswerPart<T>::decode(value, out, place);
}

template <typename T>
Json encode(const T& value) {
  return AnswerPart<T>::encode(value);
}

inline Decoded expected(const Place& place, std::string_view what) {
  return fail(fmt::format("{}: expected {}", place.name.empty() ? "the answer" : place.name, what));
}

template <>
struct AnswerPart<std::string> {
  static OrderedJson schema() { return {{"type", "string"}}; }
  static Json encode(const std::string& text) { return text; }
  static Decoded decode(const Json& value, std::string& out, const Place& place) {
    if (place.is_of_model && value.is_number()) {
      out = to_text(value);
      return {};
    }
    if (!value.is_string()) return expected(place, "a string");
    out = value.get<std::string>();
    return {};
  }
};

template <>
struct AnswerPart<bool> {
  static OrderedJson schema() { return {{"type", "boolean"}}; }
  static Json encode(bool value) { return value; }
  static Decoded decode(const Json& value, bool& out, const Place& place) {
    if (!value.is_boolean()) return expected(place, "a boolean");
    out = value.get<bool>();
    return {};
  }
};

template <std::integral T>
struct AnswerPart<T> {
  static OrderedJson schema() { return {{"type", "integer"}}; }
  static Json encode(T value) { return value; }
  static Decoded decode(const Json& value, T& out, const Place& place) {
    const bool fits = value.is_number_unsigned()  ? std::in_range<T>(value.get<uint64_t>())
                      : value.is_number_integer() ? std::in_range<T>(value.get<int64_t>())
                                                  : false;
    if (!fits) return expected(place, "an integer in range");
    out = value.get<T>();
    return {};
  }
};

template <std::floating_point T>
struct AnswerPart<T> {
  static OrderedJson schema() { return {{"type", "number"}}; }
  static Json encode(T value) { return value; }
  static Decoded decode(const Json& value, T& out, const Place& place) {
    if (!value.is_number()) return expected(place, "a number");
    out = value.get<T>();
    return {};
  }
};

template <typename T>
struct AnswerPart<std::optional<T>> {
  static OrderedJson schema() {
    return {{"anyOf", OrderedJson::array({schema_of<T>(), OrderedJson{{"type", "null"}}})}};
  }
  static Json encode(const std::optional<T>& value) {
    return value ? detail::encode(*value) : Json();
  }
  static Decoded decode(const Json& value, std::optional<T>& out, const Place& place) {
    out.reset();
    const bool is_none = value.is_null() || (place.is_of_model && value == "null");
    return is_none ? Decoded() : detail::decode(value, out.emplace(), place);
  }
};

template <typename T>
constexpr bool kIsList = false;
template <typename T>
constexpr bool kIsList<std::vector<T>> = true;

template <typename T>
struct AnswerPart<std::vector<T>> {
  static OrderedJson schema() { return {{"type", "array"}, {"items", schema_of<T>()}}; }
  static Json encode(const std::vector<T>& list) {
    Json items = Json::array();
    for (const T& item : list) items.push_back(detail::encode(item));
    return items;
  }
  static Decoded decode(const Json& value, std::vector<T>& out, const Place& place) {
    if (!value.is_array()) return expected(place, "an array");
    out.clear();
    out.reserve(value.size());
    std::string misfit;
    for (size_t i = 0; i < value.size(); ++i) {
      T element{};
      Decoded decoded = detail::decode(value[i], element, place.item(i));
      if (decoded) {
        out.push_back(std::move(element));
      } else if (!place.is_of_model) {
        return decoded;
      } else if (misfit.empty()) {
        misfit = std::move(decoded).error();
      }
    }
    // Otherwise nobody would learn why a model is never understood.
    if (out.empty() && !misfit.empty()) {
      log_line("llm: nothing in a list of {} fits: {}", value.size(), misfit);
    }
    return {};
  }
};

template <Answer T>
struct AnswerPart<T> {
  static OrderedJson schema() {
    OrderedJson properties = OrderedJson::object();
    OrderedJson required = OrderedJson::array();
    std::apply([&](const auto&... field) { (add(properties, required, field), ...); }, T::fields());
    OrderedJson schema = {{"type", "object"},
                          {"properties", std::move(properties)},
                          {"required", std::move(required)},
                          {"additionalProperties", false}};
    if constexpr (requires { T::kDescription; }) schema["description"] = T::kDescription;
    return schema;
  }

  static Json encode(const T& value) {
    Json object = Json::object();
    std::apply(
        [&](const auto&... field) {
          ((object[std::string(field.name)] = detail::encode(value.*field.member)), ...);
        },
        T::fields());
    return object;
  }

  static Decoded decode(const Json& value, T& out, const Place& place) {
    constexpr auto kFields = T::fields();
    if constexpr (std::tuple_size_v<decltype(kFields)> == 1) {
      const auto& only = std::get<0>(kFields);
      if (place.is_of_model && value.is_array()) {
        return detail::decode(value, out.*only.member, place.member(only.name));
      }
    }
    if (!value.is_object()) return expected(place, "an object");
    Decoded decoded;
    std::apply(
        [&](const auto&... field) {
          const bool is_such = (find_member(value, field.name) || ...);
          // Up to the first field that does not fit.
          std::ignore =
              ((decoded = decode_field(value, is_such, out, field, place)).has_value() && ...);
        },
        kFields);
    return decoded;
  }

 private:
  template <typename M>
  static void add(OrderedJson& properties, OrderedJson& required, const AnswerField<T, M>& field) {
    OrderedJson& property = properties[std::string(field.name)] = schema_of<M>();
    if (!field.description.empty()) property["description"] = field.description;
    required.push_back(field.name);  // providers refuse optional members
  }

  // Reads a missing member as null: models that are not held to the schema leave nulls out, and
  // empty lists. But what has no member at all that was asked for (`is_such`) is no empty list.
  template <typename M>
  static Decoded decode_field(const Json& value, bool is_such, T& out,
                              const AnswerField<T, M>& field, const Place& place) {
    static const Json kNull;
    const Json* member = find_member(value, field.name);
    if (!member && field.has_default) return {};
    if (kIsList<M> && place.is_of_model && is_such && (!member || member->is_null())) return {};
    return detail::decode(member ? *member : kNull, out.*field.member, place.member(field.name));
  }
};

}  // namespace detail

template <Answer T>
const AnswerSchema& answer_schema() {
  static const AnswerSchema kSchema{std::string(T::kName), detail::schema_of<T>()};
  return kSchema;
}

template <Answer T>
Json to_json_value(const T& value) {
  return detail::encode(value);
}

// What this system has stored. The error names the place that does not fit.
template <Answer T>
kelbrant::Result<T, std::string> from_json_value(const Json& value) {
  T decoded{};
  TRY(detail::decode(value, decoded, {}));
  return decoded;
}

// The same of what a model has answered.
template <Answer T>
kelbrant::Result<T, std::string> from_model(const Json& value) {
  T decoded{};
  TRY(detail::decode(value, decoded, {.is_of_model = true}));
  return decoded;
}

// The JSON of an answer: the longest object or list in it, if there is anything else.
kelbrant::Result<Json, std::string> json_in_answer(std::string_view text);

// An answer without what some models first write down for themselves.
std::string_view without_reasoning(std::string_view text);

template <Answer T>
Result<T> structured(InferenceBackend& backend, const ChatRequest& request,
                     const CallOptions& options) {
  const Json value = TRY(backend.structured_json(request, answer_schema<T>(), options));
  auto answer = from_model<T>(value);
  if (!answer) return fail(InferError::format(std::move(answer).error()));
  return std::move(*answer);
}

}  // namespace kelbrant::inference
