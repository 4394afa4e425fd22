// The Responses API of a ChatGPT subscription, which answers with a stream of events.

#include "inference/remote/subscription.h"

#include <algorithm>
#include <utility>

#include <fmt/core.h>

#include "base/text/base64.h"
#include "inference/model/json.h"
#include "inference/remote/event_stream.h"
#include "inference/remote/provider.h"
#include "settings/startup.h"

namespace kelbrant::inference {
namespace {

constexpr int64_t kRenewEarlySecs = 300;
constexpr std::string_view kResponses = "chatgpt response";

std::optional<Json> jwt_payload(std::string_view jwt) {
  const size_t begin = jwt.find('.') + 1;
  const size_t end = jwt.find('.', begin);
  if (begin == 0 || end == std::string_view::npos) return std::nullopt;
  std::string payload(jwt.substr(begin, end - begin));
  std::ranges::replace(payload, '-', '+');
  std::ranges::replace(payload, '_', '/');
  const auto bytes = from_base64(payload);
  auto claims = bytes ? parse_json(*bytes) : fail(std::string());
  if (!claims || !claims->is_object()) return std::nullopt;
  return std::move(*claims);
}

// Puts the answer together from its events.
class Answer {
 public:
  explicit Answer(std::string_view secret) : secret_(secret) {}

  // False once the answer is complete, or has failed.
  bool take(std::string_view data) {
    const auto event = parse_json(data);
    const std::string type = event ? text_at(*event, {"type"}).value_or("") : "";
    if (type == "response.output_text.delta") {
      completion_.text += text_at(*event, {"delta"}).value_or("");
      return true;
    }
    if (type == "response.completed" || type == "response.incomplete") {
      completion_.input_tokens = count_at(*event, {"response", "usage", "input_tokens"});
      completion_.output_tokens = count_at(*event, {"response", "usage", "output_tokens"});
      if (type == "response.incomplete") completion_.refusal = quoted(type, data);
      completed_ = true;
      return false;
    }
    if (type == "response.failed" || type == "error") {
      failure_ = InferError::backend(quoted(type, data));
      return false;
    }
    return true;
  }

  Attempt<Completion> finish() {
    if (failure_) return fail(std::move(*failure_));
    if (completed_) return std::move(completion_);
    return fail(InferError::backend(
        fmt::format("{}: the stream ended before the answer was complete", kResponses), true));
  }

 private:
  std::string quoted(std::string_view type, std::string_view data) const {
    return fmt::format("{}: {}: {}", kResponses, type, http::excerpt(data, secret_));
  }

  const std::string secret_;
  Completion completion_;
  std::optional<InferError> failure_;
  bool completed_ = false;
};

class Subscription : public Provider {
 public:
  explicit Subscription(InferenceProfile profile) : profile_(std::move(profile)) {}

  Attempt<Completion> complete(const Question& question, std::stop_token stop) const override {
    OrderedJson body = chat_body(profile_);
    body["model"] = profile_.model;
    const std::string system = system_text(question.messages);
    body["instructions"] = system.empty() ? "Answer the user's request." : system;
    OrderedJson input = OrderedJson::array();
    for (const auto& [role, content] : question.messages) {
      if (role == ChatMessage::Role::kSystem) continue;
      const bool said = role == ChatMessage::Role::kAssistant;
      const OrderedJson part{{"type", said ? "output_text" : "input_text"}, {"text", content}};
      input.push_back({{"role", name_of(role)}, {"content", OrderedJson::array({part})}});
    }
    body["input"] = std::move(input);
    body["stream"] = true;
    body["store"] = false;
    if (question.answer) {
      body["text"] = {{"format",
                       {{"type", "json_schema"},
                        {"name", question.answer->name},
                        {"schema", question.answer->schema},
                        {"strict", true}}}};
      const std::string effort = settings::startup_text("llm.chatgpt_reasoning_effort");
      if (!effort.empty()) body["reasoning"] = {{"effort", effort}};
    }

    const SubscriptionToken token = TRY(profile_.subscription_auth->snapshot(stop));
    http::Request shape;
    add_codex_headers(shape, token, "text/event-stream");
    EventStream events;
    Answer answer(token.access_token);
    TRY(post(profile_,
             {.context = kResponses,
              .url = profile_.base_url + "/responses",
              .bearer = shape.bearer,
              .headers = std::move(shape.headers),
              .on_bytes =
                  [&](std::string_view bytes) {
                    return events.feed(bytes,
                                       [&](std::string_view data) { return answer.take(data); });
                  }},
             to_text(body), std::move(stop)));
    return answer.finish();
  }

 private:
  const InferenceProfile profile_;
};

}  // namespace

void add_codex_headers(http::Request& request, const SubscriptionToken& token,
                       std::string_view accept) {
  request.bearer = token.access_token;
  request.headers.insert(request.headers.end(),
                         {{"chatgpt-account-id", token.account_id},
                          {"Accept", std::string(accept)},
                          {"originator", "codex_cli_rs"},
                          {"version", std::string(kCodexVersion)},
                          {"User-Agent", fmt::format("codex_cli_rs/{}", kCodexVersion)}});
}

Result<StoredTokens> StoredTokens::from_bytes(ByteView bytes) {
  const auto value = parse_json(bytes);
  StoredTokens tokens;
  bool whole = value.has_value();
  const auto read = [&](std::string_view name, std::string& out) {
    auto text = whole ? text_at(*value, {name}) : std::nullopt;
    whole = text.has_value();
    if (whole) out = std::move(*text);
  };
  read("id_token", tokens.id_token);
  read("access_token", tokens.access_token);
  read("refresh_token", tokens.refresh_token);
  read("account_id", tokens.account_id);
  read("plan", tokens.plan);
  read("email", tokens.email);
  const Json* expiry = whole ? find_member(*value, "expires_at") : nullptr;
  if (expiry == nullptr || !expiry->is_number_integer()) {
    return fail(InferError::format("the stored sign-in tokens are not readable"));
  }
  tokens.expires_at = expiry->get<int64_t>();
  return tokens;
}

std::string StoredTokens::to_bytes() const {
  const nlohmann::ordered_json value{{"id_token", id_token},
                                     {"access_token", access_token},
                                     {"refresh_token", refresh_token},
                                     {"account_id", account_id},
                                     {"plan", plan},
                                     {"email", email},
                                     {"expires_at", expires_at}};
  return value.dump(-1, ' ', false, nlohmann::ordered_json::error_handler_t::replace);
}

bool StoredTokens::expired(int64_t now_s) const {
  return expires_at == 0 || now_s >= expires_at - kRenewEarlySecs;
}

std::optional<IdTokenClaims> decode_id_token_claims(std::string_view id_token) {
  const auto claims = jwt_payload(id_token);
  if (!claims) return std::nullopt;
  constexpr std::string_view kAuth = "https://api.openai.com/auth";
  return IdTokenClaims{.email = text_at(*claims, {"email"}).value_or(""),
                       .plan = text_at(*claims, {kAuth, "chatgpt_plan_type"}).value_or(""),
                       .account_id = text_at(*claims, {kAuth, "chatgpt_account_id"}).value_or("")};
}

std::optional<int64_t> decode_jwt_exp(std::string_view jwt) {
  const auto claims = jwt_payload(jwt);
  const Json* exp = claims ? find_member(*claims, "exp") : nullptr;
  if (exp == nullptr || !exp->is_number_integer()) return std::nullopt;
  return exp->get<int64_t>();
}

std::unique_ptr<Provider> subscription_provider(const InferenceProfile& profile) {
  return std::make_unique<Subscription>(profile);
}

}  // namespace kelbrant::inference
