#include "inference/local/backend.h"

#include <utility>

#include <fmt/core.h>

#include "inference/local/local_model.h"
#include "inference/model/json.h"
#include "inference/model/usage.h"

namespace kelbrant::inference {
namespace {

class TensorLocal : public InferenceBackend {
 public:
  TensorLocal(InferenceProfile profile, std::shared_ptr<const LocalModel> model,
              const std::optional<PipelineRole>& role)
      : profile_(std::move(profile)),
        model_(std::move(model)),
        role_(role ? role->canonical_name() : "") {}

  Result<ChatReply> chat(const ChatRequest&, const CallOptions&) override { return no_chat(); }
  Result<Json> structured_json(const ChatRequest&, const AnswerSchema&,
                               const CallOptions&) override {
    return no_chat();
  }

  Result<std::vector<Embedding>> embed(const std::vector<std::string>& texts,
                                       const CallOptions& options) override {
    if (texts.empty()) return {};
    return accounted<std::vector<Embedding>>(
        call(LlmCallKind::kEmbed), options,
        [&](LlmCall& call) { return model_->embed(texts, options, call.input_tokens); });
  }

  Result<std::vector<float>> rerank(std::string_view query,
                                    const std::vector<std::string>& documents,
                                    const CallOptions& options) override {
    if (documents.empty()) return {};
    return accounted<std::vector<float>>(call(LlmCallKind::kRerank), options, [&](LlmCall& call) {
      return model_->rerank(query, documents, options, call.input_tokens);
    });
  }

  bool native_rerank() const override { return model_->is_cross_encoder(); }
  pb::Capabilities capabilities() const override { return profile_.capabilities; }
  pb::CostModel cost_model() const override { return profile_.cost_model; }

 private:
  static std::unexpected<InferError> no_chat() {
    return fail(InferError::unsupported("a local model cannot chat"));
  }

  LlmCall call(LlmCallKind kind) const {
    return {.key = {.provider = "local", .model = profile_.model, .role = role_, .kind = kind},
            .included = true,
            .cost_model = profile_.cost_model,
            .health = profile_.health.get()};
  }

  const InferenceProfile profile_;
  const std::shared_ptr<const LocalModel> model_;
  const std::string role_;
};

}  // namespace

Result<std::shared_ptr<InferenceBackend>> build_local_backend(
    InferenceProfile profile, const std::optional<PipelineRole>& role) {
  auto model = LocalModel::load(profile.base_url);
  if (!model) {
    return fail(InferError::backend(fmt::format("profile {}: {}", profile.id, model.error())));
  }
  return std::make_shared<TensorLocal>(std::move(profile), std::move(*model), role);
}

}  // namespace kelbrant::inference
