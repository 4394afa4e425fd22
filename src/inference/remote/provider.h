// The interface to the APIs of the providers, and what these have in common. A `Provider` only
// speaks its API; the backend around it adds retries, rate limits and accounting.

#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "inference/model/profile.h"
#include "inference/remote/http.h"
#include "inference/remote/restraint.h"

namespace kelbrant::inference {

struct Completion {
  std::string text;
  std::optional<uint64_t> input_tokens;
  std::optional<uint64_t> output_tokens;
  std::optional<double> cost_usd;
  bool cut_off = false;  // at the limit of tokens
  std::string refusal;   // why there is no answer, for which the provider may charge all the same
};

struct Question {
  const std::vector<ChatMessage>& messages;
  const AnswerSchema* answer = nullptr;                // null: free text
  StructuredMode mode = StructuredMode::kUnspecified;  // of an answer with a schema
};

// Vectors or scores, in the order of the texts or documents.
template <typename T>
struct Measured {
  std::vector<T> values;
  uint64_t input_tokens = 0;
};

// Each operation is one attempt: one request, or two where a sign-in has run out.
class Provider {
 public:
  virtual ~Provider() = default;

  virtual Attempt<Completion> complete(const Question& question, std::stop_token stop) const;
  virtual Attempt<Measured<Embedding>> embed(const std::vector<std::string>& texts,
                                             std::stop_token stop) const;
  virtual Attempt<Measured<float>> rerank(std::string_view query,
                                          const std::vector<std::string>& documents,
                                          std::stop_token stop) const;
  virtual bool has_reranker() const { return false; }
};

// These take the profile with its base URL and key in place.
std::unique_ptr<Provider> openai_provider(const InferenceProfile& profile);
std::unique_ptr<Provider> anthropic_provider(const InferenceProfile& profile);
std::unique_ptr<Provider> watsonx_provider(const InferenceProfile& profile);
std::unique_ptr<Provider> subscription_provider(const InferenceProfile& profile);
std::unique_ptr<Provider> sidecar_provider(const InferenceProfile& profile);

inline constexpr std::string_view kAnthropicVersion = "2026-10-21";

// --- For the dialects that speak HTTP.

struct Post {
  std::string_view context;  // what is being done, for error texts
  std::string url;
  std::string bearer;
  std::vector<std::pair<std::string, std::string>> headers{};
  std::function<bool(std::string_view bytes)> on_bytes{};
};

// Sends the body with the profile's extra headers. Any status but success is a failure.
Attempt<std::string> post(const InferenceProfile& profile, Post post, std::string body,
                          std::stop_token stop);

// The same with JSON both ways. An error that comes with a status of success is a failure too.
Attempt<Json> post_json(const InferenceProfile& profile, Post post, const OrderedJson& body,
                        std::stop_token stop);

FailedAttempt status_failure(std::string_view context, int status, std::string_view body,
                             std::string_view secret);
FailedAttempt malformed(std::string_view context, std::string_view what);

// The profile's extra members, to which the request then adds its own.
OrderedJson chat_body(const InferenceProfile& profile);

std::string_view name_of(ChatMessage::Role role);  // "assistant"

// All system messages as one text, for the dialects that keep it apart.
std::string system_text(const std::vector<ChatMessage>& messages);

// The messages and answers of OpenAI's chat completions, which watsonx shares.
OrderedJson chat_messages(const Question& question);
void add_sampling(OrderedJson& body, const pb::ChatParams& params);
Attempt<Completion> read_chat_completion(std::string_view context, const Json& answer,
                                         std::string_view secret);

}  // namespace kelbrant::inference
