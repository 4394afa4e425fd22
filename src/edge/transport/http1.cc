#include "edge/transport/http1.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include <fmt/core.h>

#include "edge/grpc/exchange.h"
#include "edge/transport/http1_parser.h"

namespace kelbrant::edge {
namespace {

// For pipelined requests, which wait until the one before them is answered.
constexpr size_t kMaxEarlyBytes = 64 << 10;

void append_fields(Bytes& out, const Fields& fields) {
  for (const auto& [name, value] : fields) {
    if (name == ":status") {
      append_status_line(out, value);
    } else {
      out.append(name).append(": ").append(value).append("\r\n");
    }
  }
}

class Http1Session final : public Session, private Carrier {
 public:
  explicit Http1Session(Connection& connection)
      : connection_(connection),
        patience_(connection.caller()->loop, [this] { connection_.abort(); }) {
    patience_.set(now() + connection_.idle_time());
  }

  ~Http1Session() override { drop_exchange(); }

  void receive(ByteView bytes) override {
    if (early_.empty()) bytes.remove_prefix(consume(bytes));
    early_.push(bytes);
  }

  bool wants_input() const override {
    if (closing_ || parser_.done()) return early_.size() < kMaxEarlyBytes;
    return !exchange_ || exchange_->room() > 0;
  }

  void produce(Bytes& out, size_t enough) override {
    if (exchange_) produce_response(out, enough);
    if (!refusal_.empty()) {
      append_fields(out, refusal_head(std::exchange(refusal_, {})));
      out.append("content-length: 0\r\nconnection: close\r\n\r\n");
    }
  }

  bool finished() const override { return closing_ && refusal_.empty(); }

  size_t memory() const override { return early_.size(); }

 private:
  enum class Sent { kNothing, kContinue, kHead };

  void on_progress() override { connection_.schedule(); }
  void on_unread() override { connection_.abort(); }

  // Returns how many of the bytes could be used now.
  size_t consume(ByteView bytes) {
    ByteView rest = bytes;
    while (!rest.empty() && !closing_ && !parser_.done()) {
      const auto outcome = parser_.in_head() ? read_head(rest) : read_body(rest);
      if (!outcome) {
        refuse(outcome.error());
      } else if (parser_.done()) {
        exchange_ ? exchange_->end_request() : await_next_request();
      }
    }
    return bytes.size() - rest.size();
  }

  Http1Parser::Parsed<> read_head(ByteView& input) {
    std::optional<RequestHead> head = TRY(parser_.read_head(input));
    if (head) {
      patience_.clear();
      exchange_ = Exchange::open(connection_.caller(), std::move(*head), *this);
    } else if (std::exchange(idle_, false)) {
      patience_.set(now() + connection_.timeouts().opening);
    }
    return {};
  }

  Http1Parser::Parsed<> read_body(ByteView& input) {
    const ByteView data = TRY(parser_.read_body(input));
    if (exchange_ && !data.empty()) exchange_->receive(data);
    return {};
  }

  void refuse(std::string_view status) {
    if (sent_ != Sent::kHead) refusal_ = status;
    closing_ = true;
    drop_exchange();
  }

  void await_next_request() {
    parser_ = {};
    sent_ = Sent::kNothing;
    idle_ = true;
    patience_.set(now() + connection_.idle_time());
  }

  void drop_exchange() {
    if (exchange_) std::exchange(exchange_, nullptr)->detach();
  }

  bool owes_continue() const {
    return parser_.terms().expects_continue && sent_ == Sent::kNothing && !parser_.done();
  }

  void produce_response(Bytes& out, size_t enough) {
    const Response& response = exchange_->response();
    if (owes_continue() && exchange_->admitted() && !response.ended()) {
      append_status_line(out, "100");
      out.append("\r\n");
      sent_ = Sent::kContinue;
    }
    if (!response.begun()) return;
    if (sent_ != Sent::kHead) produce_head(out);
    if (const size_t size = std::min(exchange_->body_size(), enough); size > 0) {
      if (chunked_) fmt::format_to(std::back_inserter(out), "{:x}\r\n", size);
      exchange_->take_body(size, out);
      if (chunked_) out.append("\r\n");
    }
    if (!response.ended() || exchange_->body_size() > 0) return;
    if (chunked_) out.append("0\r\n\r\n");
    end_response();
  }

  void produce_head(Bytes& out) {
    const Response& response = exchange_->response();
    // A caller that still waits for "100 Continue" may or may not send the body after this answer,
    // so the connection cannot be used again.
    last_response_ = parser_.terms().closes || owes_continue();
    chunked_ = !response.ended() && !parser_.terms().old_version;
    append_fields(out, response.head());
    if (response.ended()) {
      fmt::format_to(std::back_inserter(out), "content-length: {}\r\n", exchange_->body_size());
    }
    if (chunked_) out.append("transfer-encoding: chunked\r\n");
    if (last_response_) out.append("connection: close\r\n");
    out.append("\r\n");
    sent_ = Sent::kHead;
  }

  void end_response() {
    const bool stalled = exchange_->stalled();
    drop_exchange();
    if (last_response_) {
      closing_ = true;
    } else if (parser_.done()) {
      await_next_request();
      early_.pop(consume(early_.view()));
    } else {
      // The rest of the body is read and thrown away. If it has stalled, little more is expected.
      patience_.set(now() + connection_.timeouts().opening / (stalled ? 4 : 1));
    }
  }

  Connection& connection_;
  Timer patience_;    // set whenever no exchange is going on
  bool idle_ = true;  // no byte of the next request has come
  Http1Parser parser_;
  ByteQueue early_;
  std::shared_ptr<Exchange> exchange_;  // from the head of a request to the end of its response
  Sent sent_ = Sent::kNothing;
  bool chunked_ = false;
  bool last_response_ = false;
  bool closing_ = false;
  std::string_view refusal_;  // the status for a malformed request, until it is sent
};

}  // namespace

void append_status_line(Bytes& out, std::string_view status) {
  constexpr std::pair<std::string_view, std::string_view> kReasons[] = {
      {"100", "Continue"},
      {"200", "OK"},
      {"400", "Bad Request"},
      {"403", "Forbidden"},
      {"404", "Not Found"},
      {"405", "Method Not Allowed"},
      {"415", "Unsupported Media Type"},
      {"431", "Request Header Fields Too Large"},
      {"500", "Internal Server Error"},
      {"501", "Not Implemented"},
      {"503", "Service Unavailable"},
      {"505", "HTTP Version Not Supported"}};
  out.append("HTTP/1.1 ").append(status).append(" ");
  for (const auto& [code, reason] : kReasons) {
    if (code == status) out.append(reason);
  }
  out.append("\r\n");
}

std::unique_ptr<Session> make_http1_session(Connection& connection) {
  return std::make_unique<Http1Session>(connection);
}

}  // namespace kelbrant::edge
