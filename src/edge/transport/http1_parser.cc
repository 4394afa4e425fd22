#include "edge/transport/http1_parser.h"

#include <algorithm>
#include <charconv>
#include <utility>

namespace kelbrant::edge {
namespace {

constexpr std::string_view kBadRequest = "400";
constexpr std::string_view kHeadersTooLarge = "431";
constexpr std::string_view kNotImplemented = "501";
constexpr std::string_view kVersionNotSupported = "505";

bool is_token(std::string_view text) {
  return !text.empty() && std::ranges::all_of(text, [](char c) {
    return (to_lower(c) >= 'a' && to_lower(c) <= 'z') || (c >= '0' && c <= '9') ||
           std::string_view("!#$%&'*+-.^_`|~").contains(c);
  });
}

bool is_control(char c) { return (static_cast<uint8_t>(c) < ' ' && c != '\t') || c == '\x7f'; }

// Removes and returns what stands before the separator, or everything.
std::string_view take_until(std::string_view& text, char separator) {
  const std::string_view part = text.substr(0, text.find(separator));
  text.remove_prefix(std::min(part.size() + 1, text.size()));
  return part;
}

std::optional<uint64_t> parse_number(std::string_view digits, int base) {
  uint64_t number = 0;
  const auto [end, error] = std::from_chars(digits.begin(), digits.end(), number, base);
  if (error != std::errc() || end != digits.end()) return std::nullopt;
  return number;
}

// The path without the query. Proxies send the whole URL.
std::string_view path_of(std::string_view target) {
  target = target.substr(0, target.find('?'));
  const size_t scheme_end = target.find("://");
  if (target.starts_with('/') || scheme_end == target.npos) return target;
  const size_t slash = target.find('/', scheme_end + 3);
  return slash == target.npos ? "/" : target.substr(slash);
}

}  // namespace

auto Http1Parser::take_line(ByteView& input) -> Parsed<std::optional<std::string>> {
  const size_t feed = input.find('\n');
  const size_t size = feed == input.npos ? input.size() : feed + 1;
  if (size > line_budget_) return fail(in_head() ? kHeadersTooLarge : kBadRequest);
  line_budget_ -= size;
  line_.append(input.substr(0, size));
  input.remove_prefix(size);
  if (feed == input.npos) return std::nullopt;
  if (!line_.ends_with("\r\n")) return fail(kBadRequest);
  line_.resize(line_.size() - 2);
  if (std::ranges::any_of(line_, is_control)) return fail(kBadRequest);
  return std::exchange(line_, {});
}

auto Http1Parser::read_head(ByteView& input) -> Parsed<std::optional<RequestHead>> {
  while (const std::optional<std::string> line = TRY(take_line(input))) {
    if (state_ == State::kRequestLine) {
      if (!line->empty()) TRY(on_request_line(*line));
    } else if (!line->empty()) {
      TRY(on_header(*line));
    } else {
      TRY(on_head_end());
      return std::move(head_);
    }
  }
  // Other protocols, such as a TLS handshake, are refused at once: they may never end a line.
  if (state_ == State::kRequestLine && !line_.empty() && line_[0] != '\r' && is_control(line_[0])) {
    return fail(kBadRequest);
  }
  return std::nullopt;
}

auto Http1Parser::on_request_line(std::string_view line) -> Parsed<> {
  const std::string_view verb = take_until(line, ' ');
  const std::string_view target = take_until(line, ' ');
  if (!is_token(verb) || target.empty() || target.contains('\t') || !line.starts_with("HTTP/")) {
    return fail(kBadRequest);
  }
  if (line != "HTTP/1.1" && line != "HTTP/1.0") return fail(kVersionNotSupported);
  terms_.closes = terms_.old_version = line == "HTTP/1.0";
  head_.verb = RequestHead::verb_named(verb);
  head_.path = path_of(target);
  state_ = State::kHeaders;
  return {};
}

auto Http1Parser::on_header(std::string_view line) -> Parsed<> {
  if (!line.contains(':')) return fail(kBadRequest);
  const std::string name = to_lower(take_until(line, ':'));
  if (!is_token(name)) return fail(kBadRequest);
  std::string_view value = trim_blanks(line);
  head_.headers.add(name, value);

  if (name == "content-length") {
    if (content_length_) return fail(kBadRequest);
    content_length_ = parse_number(value, 10);
    if (!content_length_) return fail(kBadRequest);
  } else if (name == "transfer-encoding") {
    if (std::exchange(chunked_, true) || terms_.old_version) return fail(kBadRequest);
    if (!equal_in_any_case(value, "chunked")) return fail(kNotImplemented);
  } else if (name == "expect") {
    terms_.expects_continue = !terms_.old_version && equal_in_any_case(value, "100-continue");
  } else if (name == "connection") {
    while (!value.empty())
      terms_.closes |= equal_in_any_case(trim_blanks(take_until(value, ',')), "close");
  }
  return {};
}

auto Http1Parser::on_head_end() -> Parsed<> {
  if (chunked_ && content_length_) return fail(kBadRequest);
  data_left_ = content_length_.value_or(0);
  state_ = chunked_ ? State::kChunkSize : data_left_ > 0 ? State::kData : State::kDone;
  line_budget_ = kMaxRequestHeaderBytes;
  return {};
}

auto Http1Parser::read_body(ByteView& input) -> Parsed<ByteView> {
  if (state_ != State::kData) {
    if (const std::optional<std::string> line = TRY(take_line(input))) TRY(on_body_line(*line));
    return ByteView();
  }
  const ByteView data = input.substr(0, data_left_);
  input.remove_prefix(data.size());
  data_left_ -= data.size();
  if (data_left_ == 0) state_ = chunked_ ? State::kChunkEnd : State::kDone;
  return data;
}

auto Http1Parser::on_body_line(std::string_view line) -> Parsed<> {
  if (state_ == State::kTrailers) {
    if (line.empty()) state_ = State::kDone;
    if (!line.empty() && !is_token(line.substr(0, line.find(':')))) return fail(kBadRequest);
    return {};
  }
  line_budget_ = kMaxRequestHeaderBytes;
  if (state_ == State::kChunkEnd) {
    if (!line.empty()) return fail(kBadRequest);
    state_ = State::kChunkSize;
    return {};
  }
  const std::optional<uint64_t> size = parse_number(take_until(line, ';'), 16);
  if (!size) return fail(kBadRequest);
  data_left_ = *size;
  state_ = data_left_ > 0 ? State::kData : State::kTrailers;
  return {};
}

}  // namespace kelbrant::edge
