#include "wire/runtime/reader.h"

#include <algorithm>
#include <limits>
#include <memory>

#include <fmt/core.h>

#include "base/varint.h"

namespace kelbrant::wire::runtime {
namespace {

std::string_view name_of(WireType type) {
  constexpr std::string_view kNames[] = {"Varint",     "SixtyFourBit", "LengthDelimited",
                                         "StartGroup", "EndGroup",     "ThirtyTwoBit"};
  return kNames[std::to_underlying(type)];
}

// The target is nearly always empty, and making a string is quicker than assigning to one.
void replace(std::string& target, std::string_view bytes) noexcept {
  std::destroy_at(&target);
  std::construct_at(&target, bytes);
}

// A number at any address in the input. The attributes make reading it defined.
template <typename T>
struct [[gnu::packed, gnu::may_alias]] Unaligned {
  T value;
  operator T() const { return value; }
};

}  // namespace

// The compiler makes one memcpy of this. Resizing and then copying would write the list twice.
template <std::floating_point T>
void Reader::append_packed(std::vector<T>& list, std::string_view run) {
  const auto* const first = reinterpret_cast<const Unaligned<T>*>(run.data());
  list.insert(list.end(), first, first + run.size() / sizeof(T));
}
template void Reader::append_packed(std::vector<float>&, std::string_view);
template void Reader::append_packed(std::vector<double>&, std::string_view);

const char* Reader::value(Blob, std::string& target, const char* at, const char* end) {
  std::string_view bytes;
  if ((at = value(Blob{}, bytes, at, end))) replace(target, bytes);
  return at;
}

const char* Reader::value(Text, std::string& target, const char* at, const char* end) {
  std::string_view text;
  if ((at = value(Text{}, text, at, end))) replace(target, text);
  return at;
}

const char* Reader::skip(uint32_t key, const char* at, const char* end) {
  if (levels_left_ == 0) return too_deep();
  uint64_t number;
  std::string_view bytes;
  switch (wire_type_of(key)) {
    case WireType::kVarint:
      return varint(number, at, end);
    case WireType::kSixtyFourBit:
      return advance(8, at, end);
    case WireType::kLengthDelimited:
      return value(Blob{}, bytes, at, end);
    case WireType::kStartGroup:
      return skip_group(number_of(key), at, end);
    case WireType::kEndGroup:
      return stop_with("unexpected end group tag");
    case WireType::kThirtyTwoBit:
      return advance(4, at, end);
  }
  std::unreachable();
}

const char* Reader::skip_group(uint32_t number, const char* at, const char* end) {
  while (true) {
    const Step step = unusual_key(at, end);
    if (!step.at) return nullptr;
    const auto key = static_cast<uint32_t>(step.value);
    if (wire_type_of(key) == WireType::kEndGroup) {
      return number_of(key) == number ? step.at : stop_with("unexpected end group tag");
    }
    --levels_left_;
    at = skip(key, step.at, end);
    ++levels_left_;
    if (!at) return nullptr;
  }
}

Reader::Step Reader::unusual_key(const char* at, const char* end) {
  const Step step = long_varint(at, end);
  if (!step.at) return step;
  const uint64_t key = step.value;
  if (key > std::numeric_limits<uint32_t>::max()) {
    return {stop_with(fmt::format("invalid key value: {}", key))};
  }
  if ((key & 7) >= 6) return {stop_with(fmt::format("invalid wire type value: {}", key & 7))};
  if (key < 8) return {stop_with("invalid tag value: 0")};
  return step;
}

Reader::Step Reader::long_varint(const char* at, const char* end) {
  uint64_t value;
  if (const char* stop = load_varint(at, end, value)) [[likely]] {
    return {stop, value};
  }
  return {load_varint(at, input_end_, value) ? overran() : stop_with("invalid varint")};
}

size_t Reader::count_run(uint32_t key, const char* at, const char* end) {
  size_t count = 0;
  uint64_t length;
  uint64_t next_key;
  do {
    ++count;
    at = load_varint(at, end, length);
    if (!at || length > static_cast<uint64_t>(end - at)) break;
    at = load_varint(at + length, end, next_key);
  } while (at && next_key == key);
  return count;
}

size_t Reader::count_varints(std::string_view run) {
  return std::ranges::count_if(run, [](uint8_t byte) { return byte < 0x80; });
}

std::nullptr_t Reader::stop_with(std::string_view description) {
  description_ = description;
  return nullptr;
}

std::nullptr_t Reader::wrong_wire_type(uint32_t key, WireType expected) {
  return stop_with(fmt::format("invalid wire type: {} (expected {})", name_of(wire_type_of(key)),
                               name_of(expected)));
}

std::nullptr_t Reader::not_utf8() {
  return stop_with("invalid string value: data is not UTF-8 encoded");
}

std::nullptr_t Reader::too_deep() { return stop_with("recursion limit reached"); }

bool Reader::over_budget() { return stop_with("the message takes too much memory") != nullptr; }

std::nullptr_t Reader::cut_off(uint64_t size, const char* at) {
  return size <= static_cast<uint64_t>(input_end_ - at) ? overran() : stop_with("buffer underflow");
}

std::nullptr_t Reader::overran() {
  overran_ = true;
  return stop_with("delimited length exceeded");
}

// An overrun is the fault of the enclosing message or list, not of the field inside it.
std::nullptr_t Reader::failed_inside() {
  if (std::exchange(overran_, false)) context_.clear();
  return nullptr;
}

std::nullptr_t Reader::blame(const char* field) {
  context_.append(field).append(": ");
  return nullptr;
}

}  // namespace kelbrant::wire::runtime
