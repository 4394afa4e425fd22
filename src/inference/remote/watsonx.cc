// IBM watsonx.ai text chat. Its API key is exchanged for a bearer token that lives for an hour.

#include <algorithm>
#include <chrono>
#include <map>
#include <memory>
#include <utility>

#include <fmt/core.h>

#include "base/threads/computing_turn.h"
#include "base/threads/mutex.h"
#include "inference/model/json.h"
#include "inference/remote/live_settings.h"
#include "inference/remote/provider.h"

namespace kelbrant::inference {
namespace {

using std::chrono::steady_clock;

constexpr std::string_view kSignInUrl = "https://iam.cloud.ibm.com/identity/token";
constexpr std::chrono::minutes kRenewEarly{5};
constexpr std::string_view kSignInContext = "watsonx sign-in";
constexpr std::string_view kChatContext = "watsonx chat";

struct BearerToken {
  std::string text;
  steady_clock::time_point renew_at;
};

Attempt<BearerToken> sign_in(const std::string& api_key, std::stop_token stop) {
  const http::Request request{
      .url = std::string(kSignInUrl),
      .headers = {{"Content-Type", "application/x-www-form-urlencoded"},
                  {"Accept", "application/json"}},
      .body = http::form(
          {{"grant_type", "urn:ibm:params:oauth:grant-type:apikey"}, {"apikey", api_key}})};
  const auto response = http::Client(live_timeout()).send(request, std::move(stop));
  if (!response) {
    FailedAttempt failure(http::transport_error(kSignInContext, response.error()));
    failure.timed_out = response.error().kind == http::TransportError::Kind::kTimeout;
    return fail(std::move(failure));
  }
  if (response->status != 200) {
    // The chat endpoint is another server: nothing is known of its load.
    FailedAttempt failure(
        http::status_error(kSignInContext, response->status, response->body, api_key));
    // The status for an unknown API key.
    if (response->status == 400) {
      failure.error = InferError::misconfigured(failure.error.reason());
    }
    failure.retry_after = response->retry_after;
    return fail(std::move(failure));
  }
  const auto answer = parse_json(response->body);
  auto token = answer ? text_at(*answer, {"access_token"}) : std::nullopt;
  const uint64_t seconds = answer ? count_at(*answer, {"expires_in"}) : 0;
  if (!token || token->empty()) return fail(malformed(kSignInContext, "no token"));
  const std::chrono::seconds lifetime(std::min<uint64_t>(seconds, 24 * 60 * 60));
  return BearerToken{std::move(*token), steady_clock::now() + lifetime - kRenewEarly};
}

// The token of one API key. One caller at a time signs in; those who wait share what it got.
class SignIn {
 public:
  static SignIn& of(const std::string& api_key) {
    static auto* const mutex = new Mutex();
    static auto* const all = new std::map<std::string, std::unique_ptr<SignIn>>();
    const MutexLock lock(*mutex);
    std::unique_ptr<SignIn>& found = (*all)[api_key];
    if (!found) found = std::make_unique<SignIn>(api_key);
    return *found;
  }

  explicit SignIn(std::string api_key) : api_key_(std::move(api_key)) {}

  // Any token but the `refused` one.
  Attempt<std::string> token(std::string_view refused, std::stop_token stop) {
    const std::stop_callback wake(stop, [this] {
      const MutexLock lock(mutex_);
      changed_.notify_all();
    });
    const MutexLock lock(mutex_);
    const uint64_t round = round_;
    while (true) {
      if (stop.stop_requested()) return fail(InferError::backend("the call was stopped"));
      if (token_ && token_->text != refused && steady_clock::now() < token_->renew_at) {
        return token_->text;
      }
      if (!signing_in_) {
        if (round_ == round) break;
        // The caller waited for a sign-in. A token that is to be renewed at once still serves it.
        if (failure_) return fail(*failure_);
        return token_->text;
      }
      ComputingTurn::pass_on();
      changed_.wait(mutex_);
    }
    signing_in_ = true;
    Attempt<BearerToken> outcome;
    {
      const MutexUnlock unlock(mutex_);
      outcome = sign_in(api_key_, stop);
    }
    signing_in_ = false;
    // Do not share the failure of a caller that was stopped.
    if (outcome || !stop.stop_requested()) ++round_;
    changed_.notify_all();
    if (!outcome) {
      failure_ = outcome.error();
      return fail(std::move(outcome).error());
    }
    failure_.reset();
    token_ = std::move(*outcome);
    return token_->text;
  }

 private:
  const std::string api_key_;
  Mutex mutex_;
  CondVar changed_;
  std::optional<BearerToken> token_ GUARDED_BY(mutex_);
  std::optional<FailedAttempt> failure_ GUARDED_BY(mutex_);  // of the last sign-in
  uint64_t round_ GUARDED_BY(mutex_) = 0;
  bool signing_in_ GUARDED_BY(mutex_) = false;
};

class Watsonx : public Provider {
 public:
  explicit Watsonx(InferenceProfile profile) : profile_(std::move(profile)) {}

  Attempt<Completion> complete(const Question& question, std::stop_token stop) const override {
    const Question asked{.messages = question.messages,
                         .answer = question.answer,
                         .mode = StructuredMode::kJsonObject};
    OrderedJson body = chat_body(profile_);
    body["model_id"] = profile_.model;
    body["project_id"] = profile_.watsonx_project_id;
    body["messages"] = chat_messages(asked);
    body["max_tokens"] = 0;  // the model's own limit
    add_sampling(body, profile_.params);
    if (question.answer) body["response_format"] = {{"type", "json_object"}};

    SignIn& sign_in = SignIn::of(profile_.api_key);
    std::string token = TRY(sign_in.token("", stop));
    auto answer = ask(token, body, stop);
    if (!answer && answer.error().status == 401) {
      token = TRY(sign_in.token(token, stop));
      answer = ask(token, body, stop);
    }
    return read_chat_completion(kChatContext, TRY(std::move(answer)), token);
  }

 private:
  Attempt<Json> ask(const std::string& token, const OrderedJson& body, std::stop_token stop) const {
    return post_json(profile_,
                     {.context = kChatContext,
                      .url = profile_.base_url + "/ml/v1/text/chat?version=2024-05-31",
                      .bearer = token},
                     body, std::move(stop));
  }

  const InferenceProfile profile_;
};

}  // namespace

std::unique_ptr<Provider> watsonx_provider(const InferenceProfile& profile) {
  return std::make_unique<Watsonx>(profile);
}

}  // namespace kelbrant::inference
