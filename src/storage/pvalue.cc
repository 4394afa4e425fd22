#include "storage/pvalue.h"

#include <utility>

#include <fmt/core.h>

namespace kelbrant::storage {
namespace {

Error too_deep() {
  return {Error::kDamaged,
          fmt::format("PValue nesting exceeds the maximum decode depth of {}", kMaxValueDepth)};
}

struct ToPValue {
  pb::PValue operator()(Value::Null) const { return pb::PValue::null_value(true); }
  pb::PValue operator()(bool flag) const { return pb::PValue::bool_value(flag); }
  pb::PValue operator()(int64_t number) const { return pb::PValue::int_value(number); }
  pb::PValue operator()(double number) const { return pb::PValue::float_value(number); }
  pb::PValue operator()(Timestamp time) const { return pb::PValue::timestamp_us(time.us); }

  pb::PValue operator()(std::string& text) const {
    return pb::PValue::string_value(std::move(text));
  }

  pb::PValue operator()(Value::List& list) const {
    pb::PList out;
    out.items.reserve(list.size());
    for (Value& item : list) out.items.push_back(to_pvalue(std::move(item)));
    return pb::PValue::list_value(std::move(out));
  }

  pb::PValue operator()(Value::Map& map) const {
    pb::PMap out;
    out.entries.reserve(map.size());
    for (auto& [key, value] : map) out.entries.emplace(key, to_pvalue(std::move(value)));
    return pb::PValue::map_value(std::move(out));
  }
};

// `budget` is how many more lists and maps may be entered.
Result<Value> try_from_bounded(pb::PValue& value, uint32_t budget);

Result<Value> from_list(pb::PList& list, uint32_t budget) {
  if (budget == 0) return fail(too_deep());
  Value::List out;
  out.reserve(list.items.size());
  for (pb::PValue& item : list.items) out.push_back(TRY(try_from_bounded(item, budget - 1)));
  return Value(std::move(out));
}

Result<Value> from_map(pb::PMap& map, uint32_t budget) {
  if (budget == 0) return fail(too_deep());
  Value::Map out;
  out.reserve(map.entries.size());
  for (auto& [key, value] : map.entries) out.emplace(key, TRY(try_from_bounded(value, budget - 1)));
  return Value(std::move(out));
}

Result<Value> try_from_bounded(pb::PValue& value, uint32_t budget) {
  pb::PValue::Kind& kind = value.kind;
  if (kind.null_value()) return Value();
  if (const bool* flag = kind.bool_value()) return Value(*flag);
  if (const int64_t* number = kind.int_value()) return Value(*number);
  if (const double* number = kind.float_value()) return Value(*number);
  if (std::string* text = kind.string_value()) return Value(std::move(*text));
  if (const int64_t* us = kind.timestamp_us()) return Value(Timestamp{*us});
  if (pb::PList* list = kind.list_value()) return from_list(*list, budget);
  if (pb::PMap* map = kind.map_value()) return from_map(*map, budget);
  return fail(Error(Error::kDamaged, "PValue has no `kind` set"));
}

}  // namespace

pb::PValue to_pvalue(Value value) { return std::visit(ToPValue{}, value.variant()); }

Result<Value> from_pvalue(pb::PValue value) { return try_from_bounded(value, kMaxValueDepth); }

}  // namespace kelbrant::storage
