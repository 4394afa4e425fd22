#include "inference/model/backend.h"

#include <utility>

namespace kelbrant::inference {

ChatRequest ChatRequest::user_prompt(std::optional<PipelineRole> role, std::string model,
                                     std::string prompt_version, std::string text) {
  return {.role = std::move(role),
          .model = std::move(model),
          .prompt_version = std::move(prompt_version),
          .messages = {{ChatMessage::Role::kUser, std::move(text)}}};
}

}  // namespace kelbrant::inference
