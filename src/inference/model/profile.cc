#include "inference/model/profile.h"

#include <algorithm>
#include <array>
#include <tuple>
#include <utility>
#include <vector>

#include <fmt/core.h>
#include <fmt/ranges.h>

#include "base/text/ascii.h"
#include "base/text/text.h"
#include "inference/model/answer.h"

namespace kelbrant::inference {
namespace {

constexpr std::array<std::string_view, 7> kReservedMembers{
    "model", "messages", "max_tokens", "temperature", "top_p", "response_format", "usage"};

struct ProbeEntity {
  std::string name;
  std::string type;
  static constexpr std::string_view kName = "ProbeEntity";
  static constexpr auto fields() {
    return std::tuple(field("name", &ProbeEntity::name), field("type", &ProbeEntity::type));
  }
};

struct ProbeEntities {
  std::vector<ProbeEntity> entities;
  static constexpr std::string_view kName = "ProbeEntities";
  static constexpr auto fields() { return std::tuple(field("entities", &ProbeEntities::entities)); }
};

}  // namespace

pb::Capabilities default_capabilities(BackendKind kind) {
  switch (kind) {
    case BackendKind::kOpenAiCompat:
    case BackendKind::kReplayInference:
      return {.chat = true, .structured = true, .embeddings = true, .rerank = true};
    case BackendKind::kOpenRouter:
    case BackendKind::kAnthropicApi:
    case BackendKind::kChatGptSubscription:
    case BackendKind::kWatsonx:
      return {.chat = true, .structured = true};
    case BackendKind::kTensorLocal:
    case BackendKind::kOrtLocal:
    case BackendKind::kGrpcInference:
      return {.embeddings = true, .rerank = true};
  }
  fatal("a profile has a kind");
}

kelbrant::Result<std::string, std::string> read_extra_body(std::string_view text) {
  if (trim_white_space(text).empty()) return std::string();
  auto body = parse_json(text);
  if (!body) return fail(fmt::format("not valid JSON: {}", body.error()));
  if (!body->is_object()) return fail(std::string("must be a JSON object"));
  for (const std::string_view name : kReservedMembers) {
    if (!body->contains(name)) continue;
    return fail(fmt::format("may not set {}, which the request owns (reserved: {})",
                            quoted_text(name), fmt::join(kReservedMembers, ", ")));
  }
  return body->empty() ? std::string() : to_text(*body);
}

bool looks_like_embedding_model(std::string_view model_id) {
  return to_lower(model_id).contains("embed");
}

const AnswerSchema& probe_schema() { return answer_schema<ProbeEntities>(); }

uint64_t count_probe_items(const Json& answer) {
  if (answer.is_array()) return answer.size();
  if (!answer.is_object()) return 0;
  const auto list = std::ranges::find_if(answer, [](const Json& item) { return item.is_array(); });
  return list == answer.end() ? 0 : list->size();
}

}  // namespace kelbrant::inference
