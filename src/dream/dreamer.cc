#include "dream/dreamer.h"

#include <algorithm>
#include <utility>

#include "enrich/stages/turn.h"

namespace kelbrant::dream {

Dreamer::Dreamer(inference::SharedBackend backend, std::string model,
                 std::shared_ptr<const inference::PromptRegistry> prompts, Account account,
                 std::stop_token stop)
    : backend_(std::move(backend)),
      model_(std::move(model)),
      prompts_(std::move(prompts)),
      account_(std::move(account)),
      options_{.stop = std::move(stop)} {}

inference::ChatRequest Dreamer::request(std::string prompt_version, std::string text) const {
  return inference::ChatRequest::user_prompt(inference::PipelineRole::kDreamer, model_,
                                             std::move(prompt_version), std::move(text));
}

inference::PromptResult<inference::ChatRequest> Dreamer::render(
    inference::PromptRole prompt, const inference::Json& context) const {
  const std::string version = prompts_->newest_version(prompt).value_or("v1");
  auto rendered = TRY(prompts_->render(prompt, version, context));
  return request(std::move(rendered.version), std::move(rendered.text));
}

uint64_t estimated_tokens(std::string_view text) {
  return std::max<uint64_t>(1, (enrich::characters(text) + 3) / 4);
}

}  // namespace kelbrant::dream
