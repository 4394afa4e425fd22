// What the outputs of stages hold beside texts and numbers (inference/model/answer.h).

#pragma once

#include <string>

#include "inference/model/answer.h"
#include "inference/model/backend.h"
#include "storage/uuid.h"

namespace kelbrant::enrich {

// Written as base64, which takes half the space of digits.
struct PackedVector {
  inference::Embedding values;
};

}  // namespace kelbrant::enrich

namespace kelbrant::inference::detail {

template <>
struct AnswerPart<enrich::PackedVector> {
  static Json encode(const enrich::PackedVector& vector);
  static Decoded decode(const Json& value, enrich::PackedVector& out, const std::string& place);
};

// Written in the usual text form.
template <>
struct AnswerPart<storage::Uuid16> {
  static Json encode(const storage::Uuid16& uuid) { return storage::uuid_text(uuid); }
  static Decoded decode(const Json& value, storage::Uuid16& out, const std::string& place);
};

}  // namespace kelbrant::inference::detail
