// The Anthropic Messages API.

#include <utility>

#include <fmt/core.h>

#include "inference/model/json.h"
#include "inference/remote/provider.h"
#include "settings/catalog.h"

namespace kelbrant::inference {
namespace {

// The API wants a limit.
constexpr uint32_t kDefaultMaxTokens = settings::constant("infer.default_max_tokens");
constexpr std::string_view kMessages = "messages";

class Anthropic : public Provider {
 public:
  explicit Anthropic(InferenceProfile profile) : profile_(std::move(profile)) {}

  Attempt<Completion> complete(const Question& question, std::stop_token stop) const override {
    OrderedJson body = chat_body(profile_);
    body["model"] = profile_.model;
    body["max_tokens"] = profile_.params.max_tokens.value_or(kDefaultMaxTokens);
    OrderedJson messages = OrderedJson::array();
    for (const auto& [role, content] : question.messages) {
      if (role == ChatMessage::Role::kSystem) continue;
      messages.push_back({{"role", name_of(role)}, {"content", content}});
    }
    body["messages"] = std::move(messages);
    if (std::string system = system_text(question.messages); !system.empty()) {
      body["system"] = std::move(system);
    }
    if (question.answer) {
      body["output_config"] = {
          {"format", {{"type", "json_schema"}, {"schema", question.answer->schema}}}};
    }
    const Json answer =
        TRY(post_json(profile_,
                      {.context = kMessages,
                       .url = profile_.base_url + "/v1/messages",
                       .bearer = profile_.api_key,
                       .headers = {{"anthropic-version", std::string(kAnthropicVersion)}}},
                      body, std::move(stop)));
    const auto stop_reason = text_at(answer, {"stop_reason"});
    const Json* blocks = find_member(answer, "content");
    if (blocks == nullptr || !blocks->is_array()) return fail(malformed(kMessages, "no content"));
    Completion completion{.input_tokens = count_at(answer, {"usage", "input_tokens"}),
                          .output_tokens = count_at(answer, {"usage", "output_tokens"}),
                          .cut_off = stop_reason == "max_tokens"};
    bool has_text = false;
    for (const Json& block : *blocks) {
      if (text_at(block, {"type"}) != "text") continue;
      const auto text = text_at(block, {"text"});
      if (!text) return fail(malformed(kMessages, "a text block without text"));
      completion.text += *text;
      has_text = true;
    }
    if (stop_reason == "refusal") {
      completion.refusal = fmt::format("{}: the model refused", kMessages);
    } else if (!has_text && !completion.cut_off) {
      completion.refusal = fmt::format("{}: an answer without text", kMessages);
    }
    return completion;
  }

 private:
  const InferenceProfile profile_;
};

}  // namespace

std::unique_ptr<Provider> anthropic_provider(const InferenceProfile& profile) {
  return std::make_unique<Anthropic>(profile);
}

}  // namespace kelbrant::inference
