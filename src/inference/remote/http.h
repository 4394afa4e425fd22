// HTTP to model providers and their sign-in servers. Connections stay open across calls and
// callers. Certificates are checked, and redirects are not followed: a key goes to its provider
// alone. `https_proxy`, `no_proxy` and `SSL_CERT_FILE` are honoured.

#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/result.h"
#include "inference/model/error.h"

namespace kelbrant::inference::http {

struct Request {
  std::string url;
  std::vector<std::pair<std::string, std::string>> headers;
  std::string bearer;               // a key or token; empty for none
  std::optional<std::string> body;  // posted as JSON unless a header says otherwise; nothing: GET

  // Gets the bytes of a successful answer as they arrive, in place of `Response::body`, until it
  // returns false.
  std::function<bool(std::string_view bytes)> on_bytes;

  std::optional<uint64_t> max_bytes = 64 << 20;  // a longer answer is refused
  std::optional<std::chrono::seconds> patience;  // the call fails when no byte comes for so long
};

struct Response {
  int status = 0;
  std::string body;
  std::optional<std::chrono::seconds> retry_after;
  std::map<std::string, std::string> headers;  // by their names in lower case
  std::string redirect;                        // the whole URL that the answer points to
};

struct TransportError {
  enum class Kind : uint8_t {
    kRefused,     // nothing was sent, or the answer was not taken: trying again is no use
    kConnection,  // not reached, or lost on the way
    kTimeout,
    kStopped,
  };
  Kind kind;
  std::string text;

  const std::string& message() const { return text; }
};

class Client {
 public:
  // Without a timeout a call may last for ever.
  explicit Client(std::optional<std::chrono::milliseconds> timeout) : timeout_(timeout) {}

  // Any HTTP status is a response, not an error.
  kelbrant::Result<Response, TransportError> send(const Request& request,
                                                  std::stop_token stop = {}) const;

 private:
  std::optional<std::chrono::milliseconds> timeout_;
};

// Why a header must not be sent, if there is a reason; the text does not quote its value.
std::optional<std::string> fault_in_header(std::string_view name, std::string_view value);

// "application/x-www-form-urlencoded", for a body.
std::string form(const std::vector<std::pair<std::string_view, std::string_view>>& fields);

// Without white space at its ends and slashes at its end.
std::string_view trim_base_url(std::string_view url);

// The server whose limits a request counts against.
struct Endpoint {
  std::string host;
  std::string port;

  bool operator==(const Endpoint&) const = default;
};
std::optional<Endpoint> endpoint_of(const std::string& url);

// "404 Not Found"
std::string status_line(int status);

// The errors of model calls; the context says what was being done.
InferError transport_error(std::string_view context, const TransportError& error);

// Providers echo keys, and these texts are logged and stored: `secret` is taken out of the body.
InferError status_error(std::string_view context, int status, std::string_view body,
                        std::string_view secret = {});

std::string redacted(std::string_view text, std::string_view secret);

// The same, cut where it is too long for a message.
std::string excerpt(std::string_view text, std::string_view secret);

}  // namespace kelbrant::inference::http
