// The model with the role `dreamer`, as one step of a job may ask it: on the account of the step's
// group. Tokens are estimated, at four characters each.

#pragma once

#include <cstdint>
#include <memory>
#include <stop_token>
#include <string>
#include <string_view>

#include "enrich/stages/ask.h"
#include "inference/inference_limits.h"
#include "inference/model/answer.h"
#include "inference/prompts/registry.h"
#include "inference/role_backend.h"

namespace kelbrant::dream {

class Dreamer {
 public:
  struct Account {
    std::shared_ptr<inference::InferenceLimits> limits;
    std::string group_id;
    uint64_t& spent;  // by the job
  };

  Dreamer(inference::SharedBackend backend, std::string model,
          std::shared_ptr<const inference::PromptRegistry> prompts, Account account,
          std::stop_token stop);

  // Operations that ask often check `may_spend` before each call, and debit its tokens after it.
  bool may_spend() const { return !account_.limits->over_budget(account_.group_id); }
  void debit(uint64_t tokens) const {
    account_.limits->debit(account_.group_id, tokens);
    account_.spent += tokens;
  }

  inference::ChatRequest request(std::string prompt_version, std::string text) const;

  // Uses the newest version of the template.
  inference::PromptResult<inference::ChatRequest> render(inference::PromptRole prompt,
                                                         const inference::Json& context) const;

  template <inference::Answer A>
  inference::Result<A> ask(const inference::ChatRequest& request) const {
    return inference::structured<A>(*backend_, request, options_);
  }

  // For many questions at once. It must not outlive this object.
  enrich::Asker asker(enrich::Failures& failures) const {
    return {*prompts_, *backend_, options_, failures, inference::PipelineRole::kDreamer, model_};
  }

 private:
  const inference::SharedBackend backend_;
  const std::string model_;
  const std::shared_ptr<const inference::PromptRegistry> prompts_;
  const Account account_;
  const inference::CallOptions options_;
};

// At least 1.
uint64_t estimated_tokens(std::string_view text);

}  // namespace kelbrant::dream
