// What can be done with every record: encode, decode, check, print. docs/wire.md has the rules.
//
// Equal records encode to equal bytes. Decoding takes any bytes, in time and memory proportional to
// their length. Records hold no hidden state, so threads may share one that nobody changes.

#pragma once

#include <cstddef>
#include <iosfwd>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "base/bytes.h"
#include "base/result.h"
#include "wire/message.h"

namespace kelbrant::wire {

// The deepest level that decodes. The outermost record is level 0; each message or map entry inside
// another is one level deeper.
inline constexpr int kMaxLevel = 100;

class DecodeError {
 public:
  // The context names the fields around the fault, innermost first: "PValue.kind: PList.items: ".
  DecodeError(std::string_view context, std::string_view description);

  const std::string& message() const { return message_; }
  operator Error() const { return {Error::kDamaged, message_}; }
  bool operator==(const DecodeError&) const = default;

 private:
  std::string message_;
};

template <typename T = void>
using Result = kelbrant::Result<T, DecodeError>;

// Encoding cannot fail, but it can write what no reader accepts. This says beforehand.
struct CheckReport {
  int deepest_level = 0;
  // The first text that is not UTF-8, named like a decode error's context: "NodeRecord.name".
  std::optional<std::string> bad_text_at;

  // Whether the record decodes again, also after it is wrapped in so many further levels.
  bool readable(int enclosing_levels = 0) const {
    return !bad_text_at && deepest_level + enclosing_levels <= kMaxLevel;
  }
  // Why it is not readable.
  std::string message() const;
};

// The same operations for code that learns the type at run time.
namespace untyped {
void encode(const MessageType& type, const void* record, Bytes& out);
// A failure leaves the record fit only to be destroyed or assigned to.
Result<> merge(const MessageType& type, void* record, ByteView bytes);
CheckReport check(const MessageType& type, const void* record);
std::string debug_text(const MessageType& type, const void* record);
const EnumValue* find_value(std::span<const EnumValue> values, int32_t number);
std::string debug_text(std::span<const EnumValue> values, int32_t number);
}  // namespace untyped

template <Message M>
size_t encoded_size(const M& record) {
  return M::kType.size(&record);
}

// Appends to `out`.
template <Message M>
void encode(const M& record, Bytes& out) {
  untyped::encode(M::kType, &record, out);
}

template <Message M>
Bytes encode(const M& record) {
  Bytes out;
  untyped::encode(M::kType, &record, out);
  return out;
}

// A projection points into `bytes`; a whole record owns all it holds.
template <Decodable M>
Result<M> decode(ByteView bytes) {
  Result<M> record;
  if (auto merged = untyped::merge(M::kType, &*record, bytes); !merged) [[unlikely]] {
    record = fail(std::move(merged).error());
  }
  return record;
}

// Reads the bytes as if they followed the record's own. A failure leaves the record as it was.
template <Message M>
Result<> merge(M& record, ByteView bytes) {
  M merged = record;
  auto outcome = untyped::merge(M::kType, &merged, bytes);
  if (outcome) record = std::move(merged);
  return outcome;
}

template <Message M>
CheckReport check(const M& record) {
  return untyped::check(M::kType, &record);
}

// One line for logs. Of a field that the schema marks as secret it shows only the length.
template <Decodable M>
std::string debug_text(const M& record) {
  return untyped::debug_text(M::kType, &record);
}

// "BudgetWait", or the number if the schema has no name for it.
template <Enum E>
std::string debug_text(E value) {
  return untyped::debug_text(enum_values(value), std::to_underlying(value));
}

// "DREAM_STATE_BUDGET_WAIT", or empty if the schema has no name for the number.
template <Enum E>
std::string_view full_name(E value) {
  const EnumValue* found = untyped::find_value(enum_values(value), std::to_underlying(value));
  return found ? found->full_name : std::string_view();
}

template <Enum E>
bool is_known(E value) {
  return !full_name(value).empty();
}

// The generated namespaces adopt this, so that a failed test shows records as their debug text.
template <typename T>
  requires Decodable<T> || Enum<T>
std::ostream& operator<<(std::ostream& out, const T& value) {
  return out << debug_text(value);
}

}  // namespace kelbrant::wire
