#include "enrich/stages/json_parts.h"

#include <cstring>

#include "base/text/base64.h"

namespace kelbrant::inference::detail {

Decoded AnswerPart<storage::Uuid16>::decode(const Json& value, storage::Uuid16& out,
                                            const std::string& place) {
  const auto uuid =
      value.is_string() ? storage::parse_uuid(value.get_ref<const std::string&>()) : std::nullopt;
  if (!uuid) return expected(place, "a uuid");
  out = *uuid;
  return {};
}

Json AnswerPart<enrich::PackedVector>::encode(const enrich::PackedVector& vector) {
  return to_base64(
      {reinterpret_cast<const char*>(vector.values.data()), vector.values.size() * sizeof(float)});
}

Decoded AnswerPart<enrich::PackedVector>::decode(const Json& value, enrich::PackedVector& out,
                                                 const std::string& place) {
  const auto bytes =
      value.is_string() ? from_base64(value.get_ref<const std::string&>()) : std::nullopt;
  if (!bytes || bytes->size() % sizeof(float) != 0) return expected(place, "floats in base64");
  out.values.resize(bytes->size() / sizeof(float));
  if (!bytes->empty()) std::memcpy(out.values.data(), bytes->data(), bytes->size());
  return {};
}

}  // namespace kelbrant::inference::detail
