// The chat completions, embeddings and reranking of OpenAI-compatible servers and OpenRouter.

#include <algorithm>
#include <cmath>
#include <utility>

#include <fmt/core.h>

#include "inference/model/json.h"
#include "inference/remote/provider.h"

namespace kelbrant::inference {
namespace {

class OpenAi : public Provider {
 public:
  explicit OpenAi(InferenceProfile profile) : profile_(std::move(profile)) {}

  Attempt<Completion> complete(const Question& question, std::stop_token stop) const override {
    constexpr std::string_view kContext = "chat completion";
    const bool openrouter = profile_.kind == BackendKind::kOpenRouter;
    OrderedJson body = chat_body(profile_);
    body["model"] = profile_.model;
    body["messages"] = chat_messages(question);
    add_sampling(body, profile_.params);
    if (openrouter) body["usage"] = {{"include", true}};
    if (question.answer && question.mode == StructuredMode::kJsonObject) {
      body["response_format"] = {{"type", "json_object"}};
    } else if (question.answer) {
      body["response_format"] = {{"type", "json_schema"},
                                 {"json_schema",
                                  {{"name", question.answer->name},
                                   {"schema", question.answer->schema},
                                   {"strict", true}}}};
    }
    const Json answer = TRY(post_json(profile_,
                                      {.context = kContext,
                                       .url = profile_.base_url + "/chat/completions",
                                       .bearer = profile_.api_key},
                                      body, std::move(stop)));
    Completion completion = TRY(read_chat_completion(kContext, answer, profile_.api_key));
    if (openrouter) completion.cost_usd = number_at(answer, {"usage", "cost"});
    return completion;
  }

  Attempt<Measured<Embedding>> embed(const std::vector<std::string>& texts,
                                     std::stop_token stop) const override {
    constexpr std::string_view kContext = "embeddings";
    Json input = Json::array();
    // An empty text is refused by many servers.
    for (const std::string& text : texts) input.push_back(text.empty() ? " " : text);
    const Json body{
        {"model", profile_.model}, {"input", std::move(input)}, {"encoding_format", "float"}};
    const std::string answer = TRY(post(
        profile_,
        {.context = kContext, .url = profile_.base_url + "/embeddings", .bearer = profile_.api_key},
        to_text(body), std::move(stop)));
    return read_embeddings(kContext, answer, texts.size(), profile_.api_key);
  }

  bool has_reranker() const override { return !profile_.rerank_url.empty(); }

  Attempt<Measured<float>> rerank(std::string_view query, const std::vector<std::string>& documents,
                                  std::stop_token stop) const override {
    constexpr std::string_view kContext = "rerank";
    const OrderedJson body{
        {"model", profile_.rerank_model.empty() ? profile_.model : profile_.rerank_model},
        {"query", query},
        {"documents", documents}};
    const Json answer = TRY(post_json(
        profile_, {.context = kContext, .url = profile_.rerank_url, .bearer = profile_.api_key},
        body, std::move(stop)));
    const Json* results = find_member(answer, "results");
    if (results == nullptr || !results->is_array() || results->size() != documents.size()) {
      return fail(malformed(kContext, "not one result for each document"));
    }
    Measured<float> scores{.values = std::vector<float>(documents.size(), NAN),
                           .input_tokens = count_at(answer, {"usage", "total_tokens"})};
    for (const Json& result : *results) {
      const Json* index = find_member(result, "index");
      const auto score = number_at(result, {"relevance_score"});
      if (!score || !std::isfinite(static_cast<float>(*score)) || index == nullptr ||
          !index->is_number_unsigned() || index->get<uint64_t>() >= documents.size() ||
          !std::isnan(scores.values[index->get<uint64_t>()])) {
        return fail(malformed(kContext, "a result without a score or an index of its own"));
      }
      scores.values[index->get<uint64_t>()] = static_cast<float>(*score);
    }
    return scores;
  }

 private:
  const InferenceProfile profile_;
};

}  // namespace

std::unique_ptr<Provider> openai_provider(const InferenceProfile& profile) {
  return std::make_unique<OpenAi>(profile);
}

OrderedJson chat_messages(const Question& question) {
  OrderedJson messages = OrderedJson::array();
  for (const auto& [role, content] : question.messages) {
    messages.push_back({{"role", name_of(role)}, {"content", content}});
  }
  if (question.answer && question.mode == StructuredMode::kJsonObject) {
    const std::string rule = fmt::format(
        "Answer with one JSON object and nothing else. It must follow this JSON schema:\n{}",
        to_text(question.answer->schema));
    // Some models take only one system message.
    if (!question.messages.empty() && question.messages[0].role == ChatMessage::Role::kSystem) {
      messages[0]["content"] = fmt::format("{}\n\n{}", question.messages[0].content, rule);
    } else {
      messages.insert(messages.begin(), OrderedJson{{"role", "system"}, {"content", rule}});
    }
  }
  return messages;
}

Attempt<Completion> read_chat_completion(std::string_view context, const Json& answer,
                                         std::string_view secret) {
  const Json* choices = find_member(answer, "choices");
  if (choices == nullptr || !choices->is_array() || choices->empty()) {
    return fail(malformed(context, "no choices"));
  }
  const Json& choice = choices->front();
  const auto text = text_at(choice, {"message", "content"});
  Completion completion{.text = text.value_or(""),
                        .cut_off = text_at(choice, {"finish_reason"}) == "length"};
  if (const auto refusal = text_at(choice, {"message", "refusal"}); refusal && !refusal->empty()) {
    completion.refusal =
        fmt::format("{}: the model refused: {}", context, http::redacted(*refusal, secret));
  } else if (!text && !completion.cut_off) {
    completion.refusal = fmt::format("{}: a message without content", context);
  }
  if (find_member(answer, "usage") != nullptr) {
    completion.input_tokens = count_at(answer, {"usage", "prompt_tokens"});
    completion.output_tokens = count_at(answer, {"usage", "completion_tokens"});
  }
  return completion;
}

}  // namespace kelbrant::inference
