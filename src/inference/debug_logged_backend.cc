#include "inference/debug_logged_backend.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <utility>

#include <fmt/core.h>
#include <fmt/ranges.h>

#include "base/hash/blake3.h"
#include "base/text/excerpt.h"
#include "base/text/text.h"
#include "inference/model/json.h"

namespace kelbrant::inference {
namespace {

constexpr size_t kPreviewBytes = 240;

DebugRecord record_of(std::string title, std::string input_full, std::string input_summary) {
  const Blake3Digest digest = blake3("kelbrant.debug.llm.v1" + input_full);
  DebugRecord record{.title = std::move(title),
                     .input_summary = std::move(input_summary),
                     .input_full = std::move(input_full),
                     .category = DebugCategory::kLlm,
                     .stage = DebugStage::kLlmCall};
  std::copy_n(digest.begin(), record.trace_id.size(), record.trace_id.begin());
  return record;
}

std::string label_of(const ChatRequest& request) {
  return fmt::format("{} · {}", request.role ? request.role->debug_name() : "None", request.model);
}

// Makes the call and emits the record, to which `describe` adds the output.
template <typename Call, typename Describe>
auto logged(DebugSink& sink, DebugRecord record, Call call, Describe describe) {
  const auto start = std::chrono::steady_clock::now();
  auto outcome = call();
  if (!outcome) return outcome;
  record.duration_us = us_since(start);
  record.output_full = describe(*outcome);
  record.output_summary = preview(record.output_full);
  sink.emit(std::move(record));
  return outcome;
}

}  // namespace

std::shared_ptr<InferenceBackend> DebugLoggedBackend::wrap(std::shared_ptr<InferenceBackend> inner,
                                                           std::shared_ptr<DebugSink> sink) {
  return std::make_shared<DebugLoggedBackend>(std::move(inner), std::move(sink));
}

Result<ChatReply> DebugLoggedBackend::chat(const ChatRequest& request, const CallOptions& options) {
  const auto call = [&] { return inner_->chat(request, options); };
  if (!sink_->enabled()) return call();
  std::string input = render_messages(request.messages);
  std::string summary = preview(input);
  return logged(*sink_,
                record_of(fmt::format("llm chat · {}", label_of(request)), std::move(input),
                          std::move(summary)),
                call, [](const ChatReply& reply) { return reply.text; });
}

Result<Json> DebugLoggedBackend::structured_json(const ChatRequest& request,
                                                 const AnswerSchema& answer,
                                                 const CallOptions& options) {
  const auto call = [&] { return inner_->structured_json(request, answer, options); };
  if (!sink_->enabled()) return call();
  const std::string messages = render_messages(request.messages);
  return logged(
      *sink_,
      record_of(fmt::format("llm structured · {}", label_of(request)),
                fmt::format("{}--- response schema ---\n{}", messages, answer.schema.dump(2)),
                preview(messages)),
      call, to_pretty_text);
}

Result<std::vector<Embedding>> DebugLoggedBackend::embed(const std::vector<std::string>& texts,
                                                         const CallOptions& options) {
  const auto call = [&] { return inner_->embed(texts, options); };
  if (!sink_->enabled()) return call();
  std::string input = fmt::format("{}", fmt::join(texts, "\n"));
  std::string summary = preview(input);
  return logged(*sink_,
                record_of(fmt::format("llm embed · {} input(s)", texts.size()), std::move(input),
                          std::move(summary)),
                call, [](const std::vector<Embedding>& vectors) {
                  return fmt::format("{} vector(s) · dim {}", vectors.size(),
                                     vectors.empty() ? 0 : vectors[0].size());
                });
}

Result<std::vector<float>> DebugLoggedBackend::rerank(std::string_view query,
                                                      const std::vector<std::string>& documents,
                                                      const CallOptions& options) {
  const auto call = [&] { return inner_->rerank(query, documents, options); };
  if (!sink_->enabled()) return call();
  return logged(*sink_,
                record_of(fmt::format("llm rerank · {} doc(s)", documents.size()),
                          fmt::format("query: {}\n--- {} doc(s) ---\n{}", query, documents.size(),
                                      fmt::join(documents, "\n---\n")),
                          preview(query)),
                call, [](const std::vector<float>& scores) {
                  std::vector<std::string> texts;
                  for (const float score : scores) texts.push_back(debug_float(score));
                  return fmt::format("[{}]", fmt::join(texts, ", "));
                });
}

std::string preview(std::string_view text) {
  std::string line;
  for (const std::string_view word : split_words(text)) {
    if (!line.empty()) line += ' ';
    line += word;
    if (line.size() > kPreviewBytes) return fmt::format("{}…", first_bytes(line, kPreviewBytes));
  }
  return line;
}

std::string render_messages(const std::vector<ChatMessage>& messages) {
  constexpr std::array<std::string_view, 3> kRoles{"System", "User", "Assistant"};
  std::string text;
  for (const auto& [role, content] : messages) {
    text += fmt::format("[{}]\n{}\n\n", kRoles[static_cast<size_t>(role)], content);
  }
  return text;
}

}  // namespace kelbrant::inference
