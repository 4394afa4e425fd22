// Reading fields from bytes that nobody vouches for, for generated code.
//
// Every step takes the position `at` and the `end` of the message being read, never looks at or
// beyond `end`, and returns the new position. A step that fails returns null and leaves the reason
// in the reader; on the way out each message adds the name of the field it was reading.

#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/text/utf8.h"
#include "wire/codec.h"
#include "wire/memory_budget.h"
#include "wire/runtime/forms.h"

namespace kelbrant::wire::runtime {

class Reader {
 public:
  // Without a budget it takes what memory it needs.
  Reader(const char* input_end, MemoryBudget* budget) : input_end_(input_end), budget_(budget) {}

  // Hands each field of a message to `read_field(key, at)`, which returns where the field ends.
  template <typename ReadField>
  const char* fields(const char* at, const char* end, ReadField read_field) {
    while (at != end) {
      uint32_t found;
      if (!(at = key(found, at, end)) || !(at = read_field(found, at))) [[unlikely]] {
        return nullptr;
      }
    }
    return at;
  }

  // Reads the field that `key` announced. `name` is for the error: "NodeRecord.labels".
  template <typename Form, typename T>
  const char* field(Form form, const char* name, T& value, uint32_t key, const char* at,
                    const char* end) {
    // A plain message type is the arm of a oneof, which is allocated on the heap.
    if constexpr (Decodable<T>) {
      if (!afford(sizeof(T))) return blame(name);
    }
    at = shaped(form, value, key, at, end);
    return at ? at : blame(name);
  }

  // Steps over a field without looking inside.
  const char* skip(uint32_t key, const char* at, const char* end);

  // Entries are appended as they come. Sorting after each message would take quadratic time when
  // the input adds to one map in many pieces, so the caller sorts once, after everything.
  bool saw_unsorted_map() const { return saw_unsorted_map_; }

  DecodeError error() const { return {context_, description_}; }

 private:
  template <typename Form, typename T>
  const char* shaped(Form form, T& target, uint32_t key, const char* at, const char* end) {
    constexpr WireType kExpected = kWireTypeOf<Form, T>;
    if (wire_type_of(key) != kExpected) [[unlikely]] {
      return wrong_wire_type(key, kExpected);
    }
    return value(form, target, at, end);
  }

  template <typename Form, typename T>
  const char* shaped(Form form, std::optional<T>& target, uint32_t key, const char* at,
                     const char* end) {
    return shaped(form, target ? *target : target.emplace(), key, at, end);
  }

  template <typename Form, typename T>
  const char* shaped(Form form, std::vector<T>& list, uint32_t key, const char* at,
                     const char* end) {
    if constexpr (std::same_as<Form, Number>) {
      if (wire_type_of(key) == WireType::kLengthDelimited) return packed(list, at, end);
      T element{};
      at = shaped(form, element, key, at, end);
      if (!make_room(list, 1)) return nullptr;
      list.push_back(element);
      return at;
    } else {
      if (list.size() == list.capacity() &&
          !make_room(list, list.empty() ? count_run(key, at, end) : 1)) {
        return nullptr;
      }
      return shaped(form, list.emplace_back(), key, at, end);
    }
  }

  template <typename Form, typename K, typename V>
  const char* shaped(Form form, Map<K, V>& map, uint32_t key, const char* at, const char* end) {
    auto& entries = MapAccess::entries(map);
    at = shaped(form, entries, key, at, end);
    const size_t count = entries.size();
    if (count > 1 && entries[count - 2].first >= entries[count - 1].first) saw_unsorted_map_ = true;
    return at;
  }

  template <typename T>
  const char* value(Number, T& target, const char* at, const char* end) {
    if constexpr (std::floating_point<T>) {
      const char* const stop = advance(sizeof target, at, end);
      if (stop) std::memcpy(&target, at, sizeof target);
      return stop;
    } else {
      uint64_t wide = 0;
      at = varint(wide, at, end);
      target = static_cast<T>(wide);
      return at;
    }
  }

  const char* value(Blob, std::string_view& target, const char* at, const char* end) {
    uint64_t length;
    if (!(at = varint(length, at, end))) return nullptr;
    const char* const stop = advance(length, at, end);
    if (stop) target = {at, stop};
    return stop;
  }

  const char* value(Text, std::string_view& target, const char* at, const char* end) {
    at = value(Blob{}, target, at, end);
    return !at || is_utf8(target) ? at : not_utf8();
  }

  const char* value(Blob, std::string& target, const char* at, const char* end);
  const char* value(Text, std::string& target, const char* at, const char* end);

  template <typename M>
  const char* value(Nested, M& target, const char* at, const char* end) {
    return nested(at, end, [&](const char* from, const char* to) {
      return M::kType.read(&target, from, to, *this);
    });
  }

  template <typename KeyForm, typename ValueForm, typename K, typename V>
  const char* value(Entry<KeyForm, ValueForm>, std::pair<K, V>& entry, const char* at,
                    const char* end) {
    return nested(at, end, [&](const char* from, const char* to) {
      return fields(from, to, [&](uint32_t key, const char* here) {
        if (number_of(key) == 1) return shaped(KeyForm{}, entry.first, key, here, to);
        if (number_of(key) == 2) return shaped(ValueForm{}, entry.second, key, here, to);
        return skip(key, here, to);
      });
    });
  }

  template <typename ReadContent>
  const char* nested(const char* at, const char* end, ReadContent read_content) {
    if (levels_left_ == 0) [[unlikely]] {
      return too_deep();
    }
    std::string_view content;
    const char* const stop = value(Blob{}, content, at, end);
    if (!stop) return nullptr;
    --levels_left_;
    at = read_content(content.data(), stop);
    ++levels_left_;
    return at ? at : failed_inside();
  }

  template <typename T>
  const char* packed(std::vector<T>& list, const char* at, const char* end) {
    std::string_view run;
    if (!(end = value(Blob{}, run, at, end))) return nullptr;
    at = run.data();
    if constexpr (std::floating_point<T>) {
      // To reserve first would cost the single memcpy that fills a new list.
      if (!may_grow(list, run.size() / sizeof(T))) return nullptr;
      append_packed(list, run);
      at = end - run.size() % sizeof(T);
    } else if (!make_room(list, count_varints(run))) {
      return nullptr;
    }
    while (at != end) {
      T element;
      if (!(at = value(Number{}, element, at, end))) return failed_inside();
      list.push_back(element);
    }
    return at;
  }

  // `at` is before `end`.
  const char* key(uint32_t& found, const char* at, const char* end) {
    found = static_cast<uint8_t>(*at);
    if (found >= 8 && found < 0x80 && (found & 7) < 6) [[likely]] {
      return at + 1;
    }
    const Step step = unusual_key(at, end);
    found = static_cast<uint32_t>(step.value);
    return step.at;
  }

  const char* varint(uint64_t& found, const char* at, const char* end) {
    if (at != end && static_cast<uint8_t>(*at) < 0x80) [[likely]] {
      found = static_cast<uint8_t>(*at);
      return at + 1;
    }
    const Step step = long_varint(at, end);
    found = step.value;
    return step.at;
  }

  const char* advance(uint64_t size, const char* at, const char* end) {
    return size <= static_cast<uint64_t>(end - at) ? at + size : cut_off(size, at);
  }

  // Grows like a vector that is appended to, but asks the budget first.
  template <typename T>
  bool make_room(std::vector<T>& list, size_t more) {
    if (list.size() + more <= list.capacity()) [[likely]] {
      return true;
    }
    if (!may_grow(list, more)) return false;
    list.reserve(grown_capacity(list, more));
    return true;
  }

  template <typename T>
  bool may_grow(const std::vector<T>& list, size_t more) {
    return list.size() + more <= list.capacity() ||
           afford(grown_capacity(list, more) * element_cost(list));
  }

  template <typename T>
  static size_t grown_capacity(const std::vector<T>& list, size_t more) {
    return std::max(list.size() + more, 2 * list.size());
  }

  template <typename T>
  static constexpr size_t element_cost(const std::vector<T>&) {
    return sizeof(T);
  }
  // To sort the entries of a map takes as much again.
  template <typename K, typename V>
  static constexpr size_t element_cost(const std::vector<std::pair<K, V>>&) {
    return 2 * sizeof(std::pair<K, V>);
  }

  bool afford(size_t bytes) { return budget_ == nullptr || budget_->take(bytes) || over_budget(); }

  // Returned in registers, which lets the callers keep their values there too.
  struct Step {
    const char* at;
    uint64_t value;
  };
  Step unusual_key(const char* at, const char* end);
  Step long_varint(const char* at, const char* end);
  const char* skip_group(uint32_t number, const char* at, const char* end);

  // Takes the elements that are whole.
  template <std::floating_point T>
  static void append_packed(std::vector<T>& list, std::string_view run);

  // How many length-delimited fields with this key follow each other; `at` is after the first key.
  static size_t count_run(uint32_t key, const char* at, const char* end);
  static size_t count_varints(std::string_view run);

  [[gnu::cold]] std::nullptr_t stop_with(std::string_view description);
  [[gnu::cold]] std::nullptr_t wrong_wire_type(uint32_t key, WireType expected);
  [[gnu::cold]] std::nullptr_t not_utf8();
  [[gnu::cold]] std::nullptr_t too_deep();
  [[gnu::cold]] bool over_budget();
  [[gnu::cold]] std::nullptr_t cut_off(uint64_t size, const char* at);
  [[gnu::cold]] std::nullptr_t overran();
  [[gnu::cold]] std::nullptr_t failed_inside();
  [[gnu::cold]] std::nullptr_t blame(const char* field);

  const char* const input_end_;
  MemoryBudget* const budget_;
  int levels_left_ = kMaxLevel;
  bool saw_unsorted_map_ = false;
  bool overran_ = false;  // a value ran past the message or list that the failure is still inside
  std::string context_;
  std::string description_;
};

// Restores the order of the maps in a field that may have some.

template <typename M>
void sort_maps(M& message) {
  M::kType.sort_maps(&message);
}

template <typename M>
void sort_maps(std::optional<M>& message) {
  if (message) sort_maps(*message);
}

template <typename M>
void sort_maps(std::vector<M>& list) {
  for (M& message : list) sort_maps(message);
}

template <typename K, typename V>
void sort_maps(Map<K, V>& map) {
  MapAccess::sort(map);
  if constexpr (Message<V>) {
    if (!V::kType.sort_maps) return;
    for (auto& entry : map) sort_maps(entry.second);
  }
}

}  // namespace kelbrant::wire::runtime
