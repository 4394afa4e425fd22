// The walk behind `check`, for generated code. It meets fields in the order in which they are
// written, so it finds the fault that a reader would.

#pragma once

#include <algorithm>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "base/text/utf8.h"
#include "wire/codec.h"
#include "wire/runtime/forms.h"

namespace kelbrant::wire::runtime {

class Checker {
 public:
  // `name` is for the report: "NodeRecord.summary".
  template <typename Form, typename T>
  void field(Form form, const char* name, const T& value) {
    const bool found_before = report_.bad_text_at.has_value();
    visit(form, value);
    if (report_.bad_text_at.has_value() != found_before) [[unlikely]] {
      blame(name);
    }
  }

  CheckReport report() && { return std::move(report_); }

 private:
  template <typename T>
  void visit(Number, T) {}
  void visit(Blob, const std::string&) {}
  void visit(Text, const std::string& text);

  template <Message M>
  void visit(Nested, const M& message) {
    descend();
    M::kType.check(&message, *this);
    --level_;
  }

  template <typename Form, typename T>
  void visit(Form form, const std::optional<T>& value) {
    if (value) visit(form, *value);
  }

  template <typename Form, typename T>
  void visit(Form form, const std::vector<T>& list) {
    for (const T& element : list) visit(form, element);
  }

  template <typename KeyForm, typename ValueForm, typename K, typename V>
  void visit(Entry<KeyForm, ValueForm>, const Map<K, V>& map) {
    if (map.empty()) return;
    descend();
    const V left_out{};  // it is not written, so it adds no level
    for (const auto& [key, value] : map) {
      visit(KeyForm{}, key);
      if (value != left_out) visit(ValueForm{}, value);
    }
    --level_;
  }

  void descend() { report_.deepest_level = std::max(report_.deepest_level, ++level_); }
  [[gnu::cold]] void blame(const char* field);

  int level_ = 0;
  CheckReport report_;
};

}  // namespace kelbrant::wire::runtime
