#include "edge/grpc/response.h"

#include "base/text/base64.h"

namespace kelbrant::edge {
namespace {

constexpr uint8_t kTrailersFlag = 0x80;
constexpr std::string_view kForbidden = "403";
constexpr std::string_view kMethodNotAllowed = "405";
constexpr std::string_view kUnsupportedMediaType = "415";

std::optional<Dialect> dialect_in(const RequestHead& request, std::string_view header) {
  return dialect_of(request.headers.text(header).value_or(""));
}

void add_cors(Fields& fields) {
  fields.add("access-control-allow-origin", "*");
  fields.add("access-control-allow-methods", "*");
  fields.add("access-control-allow-headers", "*");
  fields.add("access-control-expose-headers", "*");
}

}  // namespace

Fields refusal_head(std::string_view http_status) {
  Fields fields;
  fields.add(":status", http_status);
  add_cors(fields);
  return fields;
}

Response::Response(const RequestHead& request, const Origins& origins) {
  if (!origins.admit(request.headers)) {
    http_status_ = kForbidden;
  } else if (request.verb == RequestHead::Verb::kPost) {
    asked_in_ = dialect_in(request, "content-type");
    if (asked_in_ == Dialect::kGrpc && !request.over_http2) asked_in_.reset();
    if (!asked_in_) http_status_ = kUnsupportedMediaType;
  } else if (request.verb != RequestHead::Verb::kOptions) {
    http_status_ = kMethodNotAllowed;
  }
  dialect_ = asked_in_;
  if (dialect_ == Dialect::kWeb && dialect_in(request, "accept") == Dialect::kWebText) {
    dialect_ = Dialect::kWebText;
  }
  begun_ = ended_ = head_only_ = !dialect_;
}

void Response::extend(Outbox& replies, const std::optional<Status>& end) {
  if (end && dialect_ == Dialect::kGrpc) {
    head_only_ = !begun_ && replies.size() == 0;
    trailers_ = Trailers(*end, head_only_ ? head() : Fields());
  } else if (end) {
    replies.push_message(kTrailersFlag, Trailers(*end, Fields()).web_lines());
  }
  if (dialect_ == Dialect::kWebText) {
    Bytes bytes;
    replies.take(replies.size(), bytes);
    body_.push_bytes(to_base64(bytes));
  } else {
    body_.splice(replies);
  }
  begun_ = true;
  ended_ = end.has_value();
}

Fields Response::head() const {
  Fields fields;
  fields.add(":status", http_status_);
  if (dialect_) {
    fields.add("content-type", content_type_of(*dialect_));
    fields.add("grpc-accept-encoding", "identity");
  }
  if (dialect_ != Dialect::kGrpc && http_status_ != kForbidden) add_cors(fields);
  if (http_status_ == kMethodNotAllowed) fields.add("allow", "OPTIONS, POST");
  if (head_only_ && trailers_) trailers_->add_to(fields);
  return fields;
}

std::optional<Fields> Response::trailers() const {
  if (!trailers_) return std::nullopt;
  Fields fields;
  trailers_->add_to(fields);
  return fields;
}

}  // namespace kelbrant::edge
