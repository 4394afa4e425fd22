#include "edge/grpc/headers.h"

#include <charconv>
#include <utility>

#include <fmt/core.h>

#include "base/text/base64.h"
#include "base/text/utf8.h"

namespace kelbrant::edge {
namespace {

using namespace std::chrono_literals;

constexpr size_t kMaxTrailersWeight = 8192;
constexpr std::string_view kCodeName = "grpc-status";
constexpr std::string_view kMessageName = "grpc-message";
constexpr std::string_view kDetailsName = "grpc-status-details-bin";

std::optional<std::chrono::nanoseconds> timeout_unit(char letter) {
  constexpr std::pair<char, std::chrono::nanoseconds> kUnits[] = {
      {'H', 1h}, {'M', 1min}, {'S', 1s}, {'m', 1ms}, {'u', 1us}, {'n', 1ns}};
  for (const auto& [name, unit] : kUnits) {
    if (name == letter) return unit;
  }
  return std::nullopt;
}

// As many whole characters as fit into `limit` bytes.
std::string percent_encode(std::string_view text, size_t limit) {
  std::string encoded;
  while (!text.empty()) {
    const size_t size_before = encoded.size();
    const char* const start = text.data();
    take_code_point(text);
    for (const uint8_t byte : std::string_view(start, text.data())) {
      if (byte < ' ' || byte > '~' || byte == '%' || (byte == ' ' && encoded.empty())) {
        encoded += fmt::format("%{:02X}", byte);
      } else {
        encoded += static_cast<char>(byte);
      }
    }
    if (encoded.size() > limit) {
      encoded.resize(size_before);
      break;
    }
  }
  // A header value may neither begin nor end with a blank.
  while (encoded.ends_with(' ')) {
    encoded.pop_back();
    if (encoded.size() + 3 <= limit) encoded += "%20";
  }
  return encoded;
}

}  // namespace

std::optional<Dialect> dialect_of(std::string_view content_type) {
  std::string_view type = trim_blanks(content_type.substr(0, content_type.find(';')));
  if (const size_t plus = type.find('+'); plus != type.npos) {
    if (!equal_in_any_case(type.substr(plus), "+proto")) return std::nullopt;
    type = type.substr(0, plus);
  }
  if (equal_in_any_case(type, "application/grpc")) return Dialect::kGrpc;
  if (equal_in_any_case(type, "application/grpc-web")) return Dialect::kWeb;
  if (equal_in_any_case(type, "application/grpc-web-text")) return Dialect::kWebText;
  return std::nullopt;
}

std::string_view content_type_of(Dialect dialect) {
  if (dialect == Dialect::kGrpc) return "application/grpc";
  return dialect == Dialect::kWeb ? "application/grpc-web+proto"
                                  : "application/grpc-web-text+proto";
}

std::optional<std::chrono::nanoseconds> parse_timeout(std::string_view text) {
  constexpr size_t kMaxDigits = 8;
  constexpr std::chrono::nanoseconds kFarOff = std::chrono::years(100);
  if (text.size() < 2 || text.size() > kMaxDigits + 1) return std::nullopt;
  uint32_t count = 0;
  const char* const digits_end = text.end() - 1;
  const auto unit = timeout_unit(text.back());
  if (!unit || std::from_chars(text.begin(), digits_end, count).ptr != digits_end ||
      count > kFarOff / *unit) {
    return std::nullopt;
  }
  return count * *unit;
}

Trailers::Trailers(const Status& status, const Fields& beside)
    : code_(std::to_string(std::to_underlying(status.code))) {
  if (status.text.empty() && status.details.empty()) return;
  size_t room = kMaxTrailersWeight - Field{kCodeName, code_}.weight();
  for (const Field& field : beside) room -= field.weight();
  room -= Field{kMessageName, ""}.weight();

  // The details get room before the message: programs parse them, and a part would be useless.
  details_ = to_base64_unpadded(status.details);
  const size_t details_weight = Field{kDetailsName, details_}.weight();
  if (details_weight > room) details_.clear();
  if (!details_.empty()) room -= details_weight;
  message_ = percent_encode(status.text, room);
}

void Trailers::add_to(Fields& fields) const {
  fields.add(kCodeName, code_);
  if (!message_.empty()) fields.add(kMessageName, message_);
  if (!details_.empty()) fields.add(kDetailsName, details_);
}

Bytes Trailers::web_lines() const {
  Fields fields;
  add_to(fields);
  Bytes lines;
  for (const auto& [name, value] : fields) lines.append(name).append(":").append(value) += "\r\n";
  return lines;
}

}  // namespace kelbrant::edge
