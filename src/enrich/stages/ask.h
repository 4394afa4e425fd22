// Asking a model about many things at once. Each question can be put alone; several share a call
// where they fit, and whatever the model then leaves out is asked alone after all.

#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <tuple>
#include <utility>
#include <vector>

#include "enrich/error.h"
#include "enrich/stages/contradiction.h"
#include "enrich/stages/outputs.h"
#include "inference/model/answer.h"
#include "inference/prompts/registry.h"

namespace kelbrant::enrich {

using inference::Json;

// The templates of one task: for one question, for several about one episode, and for those about
// several episodes.
struct Prompts {
  consteval Prompts(std::string_view single, std::string_view batch, std::string_view flush)
      : single(single), batch(batch), flush(flush) {}

  inference::PromptRole single;
  inference::PromptRole batch;
  inference::PromptRole flush;
};

struct Question {
  size_t episode = 0;
  Json context;  // of the template for one question
};

// An answer that says which question it is for, counted from 0.
template <inference::Answer A>
struct Indexed : A {
  uint32_t index = 0;

  static constexpr std::string_view kName = A::kName;
  static constexpr auto fields() {
    return std::apply(
        [](const auto&... own) {
          return std::tuple(inference::field("index", &Indexed::index), inherited(own)...);
        },
        A::fields());
  }

 private:
  template <typename T>
  static constexpr auto inherited(const inference::AnswerField<A, T>& own) {
    return inference::AnswerField<Indexed, T>{own.name, own.member, own.description,
                                              own.has_default};
  }
};

template <inference::Answer A>
struct Answers {
  std::vector<Indexed<A>> answers;

  static constexpr std::string_view kName = A::kName;
  static constexpr auto fields() {
    return std::tuple(inference::field("answers", &Answers::answers));
  }
};

// How the answers to several questions look, and how to take them apart.
template <inference::Answer A>
struct Together {
  using Reply = Answers<A>;
  static void each(Reply reply, auto&& take) {
    for (Indexed<A>& answer : reply.answers) take(answer.index, static_cast<A&&>(answer));
  }
};
template <>
struct Together<InvalidationVerdict> {
  using Reply = BatchedInvalidations;
  static void each(Reply reply, auto&& take) {
    for (IndexedInvalidation& answer : reply.verdicts)
      take(answer.index, std::move(answer.verdict));
  }
};

// One model on behalf of one pipeline role.
class Asker {
 public:
  Asker(const inference::PromptRegistry& prompts, inference::InferenceBackend& backend,
        const inference::CallOptions& options, inference::PipelineRole role, std::string model)
      : prompts_(prompts),
        backend_(backend),
        options_(options),
        role_(std::move(role)),
        model_(std::move(model)) {}

  // One answer for each question, in order. Fails if a question has none even when it is put alone.
  template <inference::Answer A>
  Result<std::vector<A>> ask(const Prompts& prompts, const std::vector<Question>& questions) const {
    std::vector<std::optional<A>> slots(questions.size());
    for (const std::span<const Question> part : parts_of(prompts, questions)) {
      const size_t first = part.data() - questions.data();
      auto request = request_for(prompts, part);
      if (!request) continue;
      auto reply = inference::structured<typename Together<A>::Reply>(backend_, *request, options_);
      if (!reply) continue;
      Together<A>::each(*std::move(reply), [&](uint32_t index, A answer) {
        if (index >= part.size()) return;
        std::optional<A>& slot = slots[first + index];
        if (!slot) slot = std::move(answer);
      });
    }

    std::vector<A> answers;
    for (size_t i = 0; i < slots.size(); ++i) {
      if (!slots[i]) {
        const auto request = TRY(request_for(prompts, questions[i]));
        slots[i] = TRY(inference::structured<A>(backend_, request, options_));
      }
      answers.push_back(*std::move(slots[i]));
    }
    return answers;
  }

 private:
  using PromptRole = inference::PromptRole;

  // Those that are asked together, as far as the limits of a call allow.
  std::vector<std::span<const Question>> parts_of(const Prompts& prompts,
                                                  const std::vector<Question>& questions) const;

  Result<inference::ChatRequest> request_for(const Prompts& prompts,
                                             std::span<const Question> questions) const;
  Result<inference::ChatRequest> request_for(const Prompts& prompts,
                                             const Question& question) const;
  Result<inference::ChatRequest> render(PromptRole prompt, const Json& context) const;

  const inference::PromptRegistry& prompts_;
  inference::InferenceBackend& backend_;
  const inference::CallOptions& options_;
  const inference::PipelineRole role_;
  const std::string model_;
};

}  // namespace kelbrant::enrich
