#include "authz/encoding/dag_cbor.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <optional>
#include <tuple>

#include <fmt/format.h>

#include "base/text/hex.h"
#include "base/text/text.h"
#include "base/text/utf8.h"

namespace kelbrant::authz {
namespace {

enum Major : uint8_t { kUnsigned, kNegative, kBytes, kText, kList, kMap, kTag, kSimple };

enum Simple : uint8_t { kFalse = 20, kTrue = 21, kNull = 22, kFloat64 = 27 };

constexpr uint64_t kCidTag = 42;
constexpr char kCidPrefix = '\0';

auto order_of_key(std::string_view key) { return std::tuple(key.size(), key); }

void append_head(Bytes& out, Major major, uint64_t argument) {
  const auto first = [&](uint8_t low) { out += static_cast<char>(major << 5 | low); };
  if (argument < 24) {
    first(argument);
  } else if (argument <= UINT8_MAX) {
    first(24);
    out += static_cast<char>(argument);
  } else if (argument <= UINT16_MAX) {
    first(25);
    append_be<uint16_t>(out, argument);
  } else if (argument <= UINT32_MAX) {
    first(26);
    append_be<uint32_t>(out, argument);
  } else {
    first(27);
    append_be<uint64_t>(out, argument);
  }
}

void append_text(Bytes& out, std::string_view text) {
  append_head(out, kText, text.size());
  out += text;
}

struct Encoder {
  void operator()(Cbor::Null) { append_head(out, kSimple, kNull); }
  void operator()(bool value) { append_head(out, kSimple, value ? kTrue : kFalse); }
  void operator()(Cbor::Integer value) {
    append_head(out, value < 0 ? kNegative : kUnsigned, value < 0 ? -1 - value : value);
  }
  void operator()(double value) {
    out += static_cast<char>(kSimple << 5 | kFloat64);
    append_be(out, std::bit_cast<uint64_t>(value));
  }
  void operator()(const std::string& value) { append_text(out, value); }
  void operator()(const Cbor::ByteString& value) {
    append_head(out, kBytes, value.bytes.size());
    out += value.bytes;
  }
  void operator()(const Cid& value) {
    const Bytes bytes = value.to_bytes();
    append_head(out, kTag, kCidTag);
    append_head(out, kBytes, bytes.size() + 1);
    out += kCidPrefix;
    out += bytes;
  }
  void operator()(const Cbor::List& value) {
    append_head(out, kList, value.size());
    for (const Cbor& item : value) std::visit(*this, item.value());
  }
  void operator()(const Cbor::Map& value) {
    append_head(out, kMap, value.entries().size());
    for (const auto& [key, item] : value.entries()) {
      append_text(out, key);
      std::visit(*this, item.value());
    }
  }

  Bytes& out;
};

// Every head names a length or a count that is checked against the bytes that are left, so a short
// input cannot ask for much memory.
class Decoder {
 public:
  explicit Decoder(ByteView bytes) : bytes_(bytes) {}

  Result<Cbor> whole() {
    Cbor value = TRY(next(0));
    if (at_ != bytes_.size()) return error("there are bytes behind the value");
    return value;
  }

 private:
  struct Head {
    Major major;
    uint8_t low;
    uint64_t argument;
  };

  std::unexpected<Error> error(std::string_view problem) const {
    return fail(Error(Error::kInvalidArgument, fmt::format("DAG-CBOR, byte {}: {}", at_, problem)));
  }

  Result<ByteView> take(uint64_t size) {
    if (size > bytes_.size() - at_) return error("the value is cut off");
    const ByteView taken = bytes_.substr(at_, size);
    at_ += size;
    return taken;
  }

  Result<Head> head() {
    const uint8_t first = TRY(take(1)).front();
    Head head{static_cast<Major>(first >> 5), static_cast<uint8_t>(first & 31), 0};
    if (head.low < 24) {
      head.argument = head.low;
      return head;
    }
    if (head.low > 27) return error("lengths must be definite");
    const size_t size = size_t{1} << (head.low - 24);
    for (const uint8_t byte : TRY(take(size))) head.argument = head.argument << 8 | byte;
    // For `kSimple` the argument may be the bits of a float, which have no minimal form.
    const uint64_t least = size == 1 ? 24 : uint64_t{1} << (size * 4);
    if (head.major != kSimple && head.argument < least) {
      return error("a number is not minimal");
    }
    return head;
  }

  Result<std::string> text(uint64_t size) {
    const ByteView text = TRY(take(size));
    if (!is_utf8(text)) return error("a text is not UTF-8");
    return std::string(text);
  }

  Result<Cbor> next(size_t depth) {
    if (depth > Cbor::kMaxDepth) return error("values are nested too deeply");
    if (++parts_ > Cbor::kMaxParts) return error("there are too many values");
    const Head head = TRY(this->head());
    switch (head.major) {
      case kUnsigned:
        return Cbor(Cbor::Integer{head.argument});
      case kNegative:
        return Cbor(-1 - Cbor::Integer{head.argument});
      case kBytes:
        return Cbor(Cbor::ByteString{Bytes(TRY(take(head.argument)))});
      case kText:
        return Cbor(TRY(text(head.argument)));
      case kList:
        return list(head.argument, depth);
      case kMap:
        return map(head.argument, depth);
      case kTag:
        return link(head.argument);
      case kSimple:
        return simple(head);
    }
    return error("unknown kind of value");
  }

  Result<Cbor> list(uint64_t count, size_t depth) {
    Cbor::List items;
    for (; count > 0; --count) items.push_back(TRY(next(depth + 1)));
    return Cbor(std::move(items));
  }

  Result<Cbor> map(uint64_t count, size_t depth) {
    std::vector<Cbor::Entry> entries;
    for (; count > 0; --count) {
      const Head head = TRY(this->head());
      if (head.major != kText) return error("a key is not a text");
      std::string key = TRY(text(head.argument));
      if (!entries.empty() && order_of_key(key) <= order_of_key(entries.back().first)) {
        return error("keys are repeated or not in order");
      }
      Cbor value = TRY(next(depth + 1));
      entries.emplace_back(std::move(key), std::move(value));
    }
    return Cbor(Cbor::Map(std::move(entries)));
  }

  Result<Cbor> link(uint64_t tag) {
    if (tag != kCidTag) return error("unknown tag");
    const Head head = TRY(this->head());
    if (head.major != kBytes) return error("a link is not a byte string");
    ByteView bytes = TRY(take(head.argument));
    if (!bytes.starts_with(kCidPrefix)) return error("a link is not a CID");
    bytes.remove_prefix(1);
    auto cid = Cid::from_bytes(bytes);
    if (!cid) return error("a link is not a CID");
    return Cbor(std::move(*cid));
  }

  Result<Cbor> simple(const Head& head) {
    switch (head.low) {
      case kFalse:
      case kTrue:
        return Cbor(head.low == kTrue);
      case kNull:
        return Cbor();
      case kFloat64: {
        const auto number = std::bit_cast<double>(head.argument);
        if (!std::isfinite(number)) return error("a float is not finite");
        return Cbor(number);
      }
      default:
        return error(head.low < kFloat64 && head.low > 24 ? "a float does not have 64 bits"
                                                          : "unknown simple value");
    }
  }

  const ByteView bytes_;
  size_t at_ = 0;
  size_t parts_ = 0;
};

struct Printer {
  void operator()(Cbor::Null) { out += "null"; }
  void operator()(bool value) { out += value ? "true" : "false"; }
  void operator()(Cbor::Integer value) { out += fmt::format("{}", value); }
  void operator()(double value) { out += debug_float(value); }
  void operator()(const std::string& value) { out += quoted_text(value); }
  void operator()(const Cbor::ByteString& value) {
    out += fmt::format("h'{}'", to_hex(value.bytes));
  }
  void operator()(const Cid& value) { out += value.to_text(); }
  void operator()(const Cbor::List& value) {
    out += '[';
    std::string_view separator;
    for (const Cbor& item : value) {
      out += std::exchange(separator, ", ");
      std::visit(*this, item.value());
    }
    out += ']';
  }
  void operator()(const Cbor::Map& value) {
    out += '{';
    std::string_view separator;
    for (const auto& [key, item] : value.entries()) {
      out += std::exchange(separator, ", ");
      out += quoted_text(key) + ": ";
      std::visit(*this, item.value());
    }
    out += '}';
  }

  std::string& out;
};

}  // namespace

Cbor::Map::Map(std::vector<Entry> entries) : entries_(std::move(entries)) {
  std::ranges::sort(entries_, {}, [](const Entry& entry) { return order_of_key(entry.first); });
}

const Cbor* Cbor::Map::find(std::string_view key) const {
  const auto found =
      std::ranges::lower_bound(entries_, order_of_key(key), {},
                               [](const Entry& entry) { return order_of_key(entry.first); });
  return found != entries_.end() && found->first == key ? &found->second : nullptr;
}

bool Cbor::Map::operator==(const Map& other) const { return entries_ == other.entries_; }

Result<Cbor> Cbor::decode(ByteView bytes) { return Decoder(bytes).whole(); }

Bytes Cbor::encode() const {
  Bytes out;
  std::visit(Encoder{out}, value_);
  return out;
}

std::string Cbor::debug_text() const {
  std::string out;
  std::visit(Printer{out}, value_);
  return out;
}

}  // namespace kelbrant::authz
