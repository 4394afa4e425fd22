#include "wire/codec.h"

#include <algorithm>

#include <fmt/core.h>

#include "wire/memory_budget.h"
#include "wire/runtime/checker.h"
#include "wire/runtime/printer.h"
#include "wire/runtime/reader.h"

namespace kelbrant::wire {

DecodeError::DecodeError(std::string_view context, std::string_view description)
    : message_(fmt::format("failed to decode Protobuf message: {}{}", context, description)) {}

std::string CheckReport::message() const {
  if (bad_text_at) return fmt::format("{}: text is not UTF-8 encoded", *bad_text_at);
  return fmt::format("messages nest {} levels deep; at most {} can be decoded, wrappers included",
                     deepest_level, kMaxLevel);
}

namespace untyped {

void encode(const MessageType& type, const void* record, Bytes& out) {
  const size_t start = out.size();
  const size_t end = start + type.size(record);
  out.resize_and_overwrite(end, [&](char* bytes, size_t) {
    INVARIANT(type.write(record, bytes + end) == bytes + start,
              "a record does not change while it is encoded");
    return end;
  });
}

Result<> merge(const MessageType& type, void* record, ByteView bytes) {
  return merge(type, record, bytes, nullptr);
}

Result<> merge(const MessageType& type, void* record, ByteView bytes, MemoryBudget* budget) {
  if (bytes.empty()) return {};  // its data may be null, which is how readers say failure
  const char* end = bytes.data() + bytes.size();
  runtime::Reader reader(end, budget);
  if (!type.read(record, bytes.data(), end, reader)) [[unlikely]] {
    return fail(reader.error());
  }
  if (reader.saw_unsorted_map()) type.sort_maps(record);
  return {};
}

CheckReport check(const MessageType& type, const void* record) {
  runtime::Checker checker;
  type.check(record, checker);
  return std::move(checker).report();
}

std::string debug_text(const MessageType& type, const void* record) {
  runtime::Printer printer;
  printer.message(type, record);
  return std::move(printer).text();
}

const EnumValue* find_value(std::span<const EnumValue> values, int32_t number) {
  const auto found = std::ranges::find(values, number, &EnumValue::number);
  return found == values.end() ? nullptr : &*found;
}

std::string debug_text(std::span<const EnumValue> values, int32_t number) {
  const EnumValue* found = find_value(values, number);
  return found ? std::string(found->debug_name) : std::to_string(number);
}

}  // namespace untyped
}  // namespace kelbrant::wire
