// Writes model calls to the debug log, with what was asked and answered. While the sink is
// disabled, a call costs only the check for that.

#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/debug_sink.h"
#include "inference/model/backend.h"

namespace kelbrant::inference {

// Records the calls that succeed. `accounted` (model/usage.h) reports those that fail.
class DebugLoggedBackend : public InferenceBackend {
 public:
  static std::shared_ptr<InferenceBackend> wrap(std::shared_ptr<InferenceBackend> inner,
                                                std::shared_ptr<DebugSink> sink);

  DebugLoggedBackend(std::shared_ptr<InferenceBackend> inner, std::shared_ptr<DebugSink> sink)
      : inner_(std::move(inner)), sink_(std::move(sink)) {}

  Result<ChatReply> chat(const ChatRequest& request, const CallOptions& options) override;
  Result<Json> structured_json(const ChatRequest& request, const AnswerSchema& answer,
                               const CallOptions& options) override;
  Result<std::vector<Embedding>> embed(const std::vector<std::string>& texts,
                                       const CallOptions& options) override;
  Result<std::vector<float>> rerank(std::string_view query,
                                    const std::vector<std::string>& documents,
                                    const CallOptions& options) override;
  pb::Capabilities capabilities() const override { return inner_->capabilities(); }
  pb::CostModel cost_model() const override { return inner_->cost_model(); }

 private:
  const std::shared_ptr<InferenceBackend> inner_;
  const std::shared_ptr<DebugSink> sink_;
};

// On one line, and at most 240 bytes before an ellipsis.
std::string preview(std::string_view text);

std::string render_messages(const std::vector<ChatMessage>& messages);

}  // namespace kelbrant::inference
