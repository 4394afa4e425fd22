// A model for tests: it gives the answers that it was seeded with, and fails on anything else.

#pragma once

#include <map>
#include <string>
#include <utility>
#include <vector>

#include <fmt/core.h>

#include "base/threads/mutex.h"
#include "inference/model/backend.h"
#include "inference/model/json.h"

namespace kelbrant::inference {

class ReplayInference : public InferenceBackend {
 public:
  // The answer to each request whose last message contains `part`. The first that fits counts.
  // Structured calls get it as JSON.
  ReplayInference& answer(std::string part, std::string text) {
    const MutexLock lock(mutex_);
    answers_.emplace_back(std::move(part), std::move(text));
    return *this;
  }
  ReplayInference& vector(std::string text, Embedding embedding) {
    const MutexLock lock(mutex_);
    vectors_[std::move(text)] = std::move(embedding);
    return *this;
  }
  ReplayInference& score(std::string document, float score) {
    const MutexLock lock(mutex_);
    scores_[std::move(document)] = score;
    return *this;
  }

  Result<ChatReply> chat(const ChatRequest& request, const CallOptions&) override {
    const MutexLock lock(mutex_);
    const std::string& asked = request.messages.back().content;
    for (const auto& [part, text] : answers_) {
      if (asked.contains(part)) return ChatReply{.text = text};
    }
    return missing(asked);
  }

  Result<Json> structured_json(const ChatRequest& request, const AnswerSchema&,
                               const CallOptions& options) override {
    auto value = parse_json(TRY(chat(request, options)).text);
    if (!value) return fail(InferError::format(value.error()));
    return std::move(*value);
  }

  Result<std::vector<Embedding>> embed(const std::vector<std::string>& texts,
                                       const CallOptions&) override {
    return find_all(vectors_, texts);
  }

  Result<std::vector<float>> rerank(std::string_view, const std::vector<std::string>& documents,
                                    const CallOptions&) override {
    return find_all(scores_, documents);
  }

  pb::Capabilities capabilities() const override {
    return {.chat = true, .structured = true, .embeddings = true, .rerank = true};
  }
  pb::CostModel cost_model() const override { return {}; }

 private:
  static std::unexpected<InferError> missing(std::string_view what) {
    return fail(InferError::backend(fmt::format("no answer is recorded for: {}", what)));
  }

  template <typename T>
  Result<std::vector<T>> find_all(const std::map<std::string, T>& recorded,
                                  const std::vector<std::string>& texts) {
    const MutexLock lock(mutex_);
    std::vector<T> found;
    for (const std::string& text : texts) {
      const auto one = recorded.find(text);
      if (one == recorded.end()) return missing(text);
      found.push_back(one->second);
    }
    return found;
  }

  Mutex mutex_;
  std::vector<std::pair<std::string, std::string>> answers_;
  std::map<std::string, Embedding> vectors_;
  std::map<std::string, float> scores_;
};

}  // namespace kelbrant::inference
