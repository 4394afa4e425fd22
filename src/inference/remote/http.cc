#include "inference/remote/http.h"

#include <algorithm>
#include <cstdlib>
#include <map>
#include <memory>

#include <curl/curl.h>
#include <fmt/core.h>

#include "base/text/ascii.h"
#include "base/text/excerpt.h"
#include "base/text/text.h"
#include "base/text/utf8.h"
#include "base/threads/computing_turn.h"
#include "base/threads/mutex.h"

namespace kelbrant::inference::http {
namespace {

constexpr size_t kQuotedBytes = 512;
constexpr size_t kMaxIdleHandles = 64;

struct EasyDeleter {
  void operator()(CURL* handle) const { curl_easy_cleanup(handle); }
};
using Easy = std::unique_ptr<CURL, EasyDeleter>;

struct ListDeleter {
  void operator()(curl_slist* list) const { curl_slist_free_all(list); }
};
using HeaderList = std::unique_ptr<curl_slist, ListDeleter>;

struct UrlDeleter {
  void operator()(CURLU* url) const { curl_url_cleanup(url); }
};

// A pool of curl handles by server. Reusing one reuses its open connections.
class IdleHandles {
 public:
  static IdleHandles& global() {
    static IdleHandles* const handles = new IdleHandles();  // outlives every thread
    return *handles;
  }

  Easy take(const std::string& server) {
    {
      const MutexLock lock(mutex_);
      const auto found = handles_.find(server);
      if (found != handles_.end()) return std::move(handles_.extract(found).mapped());
    }
    return Easy(curl_easy_init());
  }

  void give_back(const std::string& server, Easy handle) {
    curl_easy_reset(handle.get());
    std::multimap<std::string, Easy>::node_type dropped;  // closes connections after the lock
    const MutexLock lock(mutex_);
    if (handles_.size() >= kMaxIdleHandles) dropped = handles_.extract(handles_.begin());
    handles_.emplace(server, std::move(handle));
  }

 private:
  IdleHandles() { INVARIANT(curl_global_init(CURL_GLOBAL_ALL) == CURLE_OK, "libcurl starts"); }

  Mutex mutex_;
  std::multimap<std::string, Easy> handles_ GUARDED_BY(mutex_);
};

struct Transfer {
  const Request& request;
  const std::stop_token& stop;
  CURL* handle;
  std::string body;
  uint64_t size = 0;
  bool too_long = false;
  bool read_enough = false;
};

size_t take_bytes(char* bytes, size_t, size_t count, void* user) {
  auto& transfer = *static_cast<Transfer*>(user);
  transfer.size += count;
  if (transfer.request.max_bytes && transfer.size > *transfer.request.max_bytes) {
    transfer.too_long = true;
    return CURL_WRITEFUNC_ERROR;
  }
  if (transfer.request.on_bytes) {
    long status = 0;
    curl_easy_getinfo(transfer.handle, CURLINFO_RESPONSE_CODE, &status);
    if (status >= 200 && status < 300) {
      if (transfer.request.on_bytes({bytes, count})) return count;
      transfer.read_enough = true;
      return CURL_WRITEFUNC_ERROR;
    }
  }
  transfer.body.append(bytes, count);
  return count;
}

int check_stop(void* user, curl_off_t, curl_off_t, curl_off_t, curl_off_t) {
  return static_cast<const Transfer*>(user)->stop.stop_requested() ? 1 : 0;
}

bool is_token(std::string_view name) {
  return !name.empty() && std::ranges::all_of(name, [](char c) {
    return (c >= '0' && c <= '9') || (to_lower(c) >= 'a' && to_lower(c) <= 'z') ||
           std::string_view("!#$%&'*+-.^_`|~").contains(c);
  });
}

bool has_control_character(std::string_view text) {
  return std::ranges::any_of(text, [](char c) { return (c >= 0 && c < ' ') || c == 0x7f; });
}

kelbrant::Result<HeaderList, TransportError> header_list(const Request& request) {
  const auto refused = [](std::string text) {
    return fail(TransportError{TransportError::Kind::kRefused, std::move(text)});
  };
  HeaderList list;
  const auto add = [&](const std::string& line) {
    list.reset(curl_slist_append(list.release(), line.c_str()));
  };
  bool has_type = false;
  for (const auto& [name, value] : request.headers) {
    if (auto fault = fault_in_header(name, value)) return refused(std::move(*fault));
    has_type |= equal_in_any_case(name, "content-type");
    add(value.empty() ? name + ';' : fmt::format("{}: {}", name, value));
  }
  if (has_control_character(request.bearer)) {
    return refused("the key or token holds a control character");
  }
  if (!request.bearer.empty()) add("Authorization: Bearer " + request.bearer);
  if (request.body && !has_type) add("Content-Type: application/json");
  add("Expect:");  // no round trip to ask whether a long body may follow
  return list;
}

TransportError::Kind kind_of(CURLcode code) {
  switch (code) {
    case CURLE_OPERATION_TIMEDOUT:
      return TransportError::Kind::kTimeout;
    case CURLE_ABORTED_BY_CALLBACK:
      return TransportError::Kind::kStopped;
    case CURLE_URL_MALFORMAT:
    case CURLE_UNSUPPORTED_PROTOCOL:
    case CURLE_WRITE_ERROR:
    case CURLE_PEER_FAILED_VERIFICATION:
      return TransportError::Kind::kRefused;
    default:
      return TransportError::Kind::kConnection;
  }
}

std::string_view reason_phrase(int status) {
  static const std::map<int, std::string_view> kPhrases{{300, "Multiple Choices"},
                                                        {301, "Moved Permanently"},
                                                        {302, "Found"},
                                                        {303, "See Other"},
                                                        {304, "Not Modified"},
                                                        {307, "Temporary Redirect"},
                                                        {308, "Permanent Redirect"},
                                                        {400, "Bad Request"},
                                                        {401, "Unauthorized"},
                                                        {402, "Payment Required"},
                                                        {403, "Forbidden"},
                                                        {404, "Not Found"},
                                                        {405, "Method Not Allowed"},
                                                        {406, "Not Acceptable"},
                                                        {408, "Request Timeout"},
                                                        {409, "Conflict"},
                                                        {410, "Gone"},
                                                        {411, "Length Required"},
                                                        {413, "Payload Too Large"},
                                                        {414, "URI Too Long"},
                                                        {415, "Unsupported Media Type"},
                                                        {422, "Unprocessable Entity"},
                                                        {425, "Too Early"},
                                                        {426, "Upgrade Required"},
                                                        {429, "Too Many Requests"},
                                                        {431, "Request Header Fields Too Large"},
                                                        {451, "Unavailable For Legal Reasons"},
                                                        {500, "Internal Server Error"},
                                                        {501, "Not Implemented"},
                                                        {502, "Bad Gateway"},
                                                        {503, "Service Unavailable"},
                                                        {504, "Gateway Timeout"}};
  const auto found = kPhrases.find(status);
  return found == kPhrases.end() ? "<unknown status code>" : found->second;
}

}  // namespace

kelbrant::Result<Response, TransportError> Client::send(const Request& request,
                                                        std::stop_token stop) const {
  if (stop.stop_requested()) return fail(TransportError{TransportError::Kind::kStopped, "stopped"});
  const HeaderList headers = TRY(header_list(request));
  const auto endpoint = endpoint_of(request.url);
  if (!endpoint)
    return fail(TransportError{TransportError::Kind::kRefused, "no valid http(s) URL"});
  const std::string server = fmt::format("{}:{}", endpoint->host, endpoint->port);

  IdleHandles& idle = IdleHandles::global();
  Easy easy = idle.take(server);
  INVARIANT(easy != nullptr, "there is memory for an HTTP request");
  CURL* const handle = easy.get();
  Transfer transfer{.request = request, .stop = stop, .handle = handle, .body = {}};
  char reason[CURL_ERROR_SIZE] = "";
  const auto set = [handle](CURLoption option, auto value) {
    INVARIANT(curl_easy_setopt(handle, option, value) == CURLE_OK, "libcurl has what we use of it");
  };
  set(CURLOPT_URL, request.url.c_str());
  set(CURLOPT_PROTOCOLS_STR, "http,https");
  set(CURLOPT_HTTPHEADER, headers.get());
  set(CURLOPT_NOSIGNAL, 1L);
  set(CURLOPT_ERRORBUFFER, reason);
  set(CURLOPT_WRITEFUNCTION, take_bytes);
  set(CURLOPT_WRITEDATA, &transfer);
  if (request.body) {
    set(CURLOPT_POSTFIELDS, request.body->data());
    set(CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(request.body->size()));
  }
  if (stop.stop_possible()) {
    set(CURLOPT_NOPROGRESS, 0L);
    set(CURLOPT_XFERINFOFUNCTION, check_stop);
    set(CURLOPT_XFERINFODATA, &transfer);
  }
  if (timeout_) set(CURLOPT_TIMEOUT_MS, static_cast<long>(timeout_->count()));
  if (request.patience) {
    const auto seconds = static_cast<long>(request.patience->count());
    set(CURLOPT_CONNECTTIMEOUT, seconds);
    set(CURLOPT_LOW_SPEED_TIME, seconds);
    set(CURLOPT_LOW_SPEED_LIMIT, 1L);
  }
  if (const char* roots = std::getenv("SSL_CERT_FILE"); roots && *roots) {
    set(CURLOPT_CAINFO, roots);
  }

  ComputingTurn::pass_on();
  const CURLcode code = curl_easy_perform(handle);
  long status = 0;
  curl_off_t retry_after = 0;
  curl_easy_getinfo(handle, CURLINFO_RESPONSE_CODE, &status);
  curl_easy_getinfo(handle, CURLINFO_RETRY_AFTER, &retry_after);
  std::map<std::string, std::string> answer_headers;
  curl_header* header = nullptr;
  while ((header = curl_easy_nextheader(handle, CURLH_HEADER, 0, header)) != nullptr) {
    answer_headers.insert_or_assign(to_lower(std::string_view(header->name)), header->value);
  }
  const char* target = nullptr;
  curl_easy_getinfo(handle, CURLINFO_REDIRECT_URL, &target);
  std::string redirect = target != nullptr ? target : "";
  idle.give_back(server, std::move(easy));

  if (transfer.too_long) {
    return fail(
        TransportError{TransportError::Kind::kRefused,
                       fmt::format("an answer of more than {} MiB", *request.max_bytes >> 20)});
  }
  if (code != CURLE_OK && !transfer.read_enough) {
    return fail(TransportError{kind_of(code), *reason ? reason : curl_easy_strerror(code)});
  }
  Response response{.status = static_cast<int>(status),
                    .body = std::move(transfer.body),
                    .headers = std::move(answer_headers),
                    .redirect = std::move(redirect)};
  if (retry_after > 0) response.retry_after = std::chrono::seconds(retry_after);
  return response;
}

std::string status_line(int status) { return fmt::format("{} {}", status, reason_phrase(status)); }

std::optional<std::string> fault_in_header(std::string_view name, std::string_view value) {
  if (!is_token(name)) return "the name of a header is no HTTP token";
  // A line feed would be sent as the start of a further header.
  if (has_control_character(value)) {
    return fmt::format("the header {} holds a control character", name);
  }
  return std::nullopt;
}

std::string form(const std::vector<std::pair<std::string_view, std::string_view>>& fields) {
  std::string text;
  for (const auto& [name, value] : fields) {
    if (!text.empty()) text += '&';
    text += name;
    text += '=';
    for (const char c : value) {
      const bool plain = (c >= '0' && c <= '9') || (to_lower(c) >= 'a' && to_lower(c) <= 'z') ||
                         std::string_view("-._~").contains(c);
      text += plain ? std::string(1, c) : fmt::format("%{:02X}", static_cast<uint8_t>(c));
    }
  }
  return text;
}

std::string_view trim_base_url(std::string_view url) {
  url = trim_white_space(url);
  while (url.ends_with('/')) url.remove_suffix(1);
  return url;
}

std::optional<Endpoint> endpoint_of(const std::string& url) {
  const std::unique_ptr<CURLU, UrlDeleter> parsed(curl_url());
  if (curl_url_set(parsed.get(), CURLUPART_URL, url.c_str(), 0) != CURLUE_OK) return std::nullopt;
  const auto part = [&](CURLUPart which) {
    char* text = nullptr;
    curl_url_get(parsed.get(), which, &text, CURLU_DEFAULT_PORT);
    std::string copy = text ? text : "";
    curl_free(text);
    return copy;
  };
  const std::string scheme = part(CURLUPART_SCHEME);
  if (scheme != "http" && scheme != "https") return std::nullopt;
  return Endpoint{to_lower(part(CURLUPART_HOST)), part(CURLUPART_PORT)};
}

InferError transport_error(std::string_view context, const TransportError& error) {
  const bool retryable = error.kind == TransportError::Kind::kConnection ||
                         error.kind == TransportError::Kind::kTimeout;
  InferError failure = InferError::backend(fmt::format("{}: {}", context, error.text), retryable);
  failure.set_status(error.text);
  return failure;
}

std::string redacted(std::string_view text, std::string_view secret) {
  std::string clean = utf8_lossy(text);
  if (secret.empty()) return clean;
  constexpr std::string_view kInstead = "[redacted]";
  for (size_t at = 0; (at = clean.find(secret, at)) != std::string::npos; at += kInstead.size()) {
    clean.replace(at, secret.size(), kInstead);
  }
  return clean;
}

std::string excerpt(std::string_view text, std::string_view secret) {
  std::string clean = redacted(text, secret);
  if (clean.size() <= kQuotedBytes) return clean;
  clean.resize(first_bytes(clean, kQuotedBytes).size());
  return clean + "…";
}

InferError status_error(std::string_view context, int status, std::string_view body,
                        std::string_view secret) {
  const std::string line = "HTTP " + status_line(status);
  InferError failure =
      InferError::backend(fmt::format("{}: {}: {}", context, line, excerpt(body, secret)),
                          status == 429 || (status >= 500 && status <= 599));
  failure.set_status(line);
  // Other statuses, even 403 and 500, may be the fault of what was asked.
  for (const int of_provider : {401, 402, 404, 429, 503}) {
    if (status == of_provider) failure.set_fault(InferError::Fault::kOfProvider);
  }
  return failure;
}

}  // namespace kelbrant::inference::http
