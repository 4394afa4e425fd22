#include "enrich/stages/ask.h"

#include <algorithm>

#include "enrich/stages/turn.h"

namespace kelbrant::enrich {
namespace {

constexpr size_t kMaxQuestions = 64;
constexpr size_t kMaxCharacters = 48'000;

bool is_overridden(const std::optional<std::string>& version) {
  return version && version->contains('+');
}

bool is_of_one_episode(std::span<const Question> questions) {
  return std::ranges::all_of(questions, [&](const Question& question) {
    return question.episode == questions.front().episode;
  });
}

// Questions about one turn follow each other, and the templates show it once for all of them.
bool is_of_turn(const Question& question, const Question& earlier) {
  const Json* turn = inference::find_member(question.context, "turn");
  const Json* other = inference::find_member(earlier.context, "turn");
  return turn && other && *turn == *other;
}

size_t length_of(const Json& context) { return characters(inference::to_text(context)); }

}  // namespace

std::vector<std::span<const Question>> Asker::parts_of(
    const Prompts& prompts, const std::vector<Question>& questions) const {
  std::vector<std::span<const Question>> parts;
  // The answers are stored with the version of the template for one question. If only that one was
  // changed, the others would not ask what the operator wants.
  const bool only_single_is_overridden =
      is_overridden(prompts_.newest_version(prompts.single)) &&
      !is_overridden(
          prompts_.newest_version(is_of_one_episode(questions) ? prompts.batch : prompts.flush));
  if (only_single_is_overridden) return parts;

  size_t begin = 0;
  size_t size = 0;
  const auto close = [&](size_t end) {
    // One question alone needs no other template.
    if (end - begin > 1) parts.emplace_back(questions.data() + begin, end - begin);
    begin = end;
    size = 0;
  };
  for (size_t i = 0; i < questions.size(); ++i) {
    const Json& context = questions[i].context;
    const size_t whole = length_of(context);
    const bool shares_turn = i > begin && is_of_turn(questions[i], questions[i - 1]);
    const size_t added = shares_turn ? whole - length_of(context["turn"]) : whole;
    if (i - begin == kMaxQuestions || size + added > kMaxCharacters) {
      close(i);
      size = whole;
    } else {
      size += added;
    }
  }
  close(questions.size());
  return parts;
}

Result<inference::ChatRequest> Asker::request_for(const Prompts& prompts,
                                                  std::span<const Question> questions) const {
  Json items = Json::array();
  for (size_t i = 0; i < questions.size(); ++i) {
    Json item = questions[i].context;
    item["index"] = i;
    item["begins_turn"] = i == 0 || !is_of_turn(questions[i], questions[i - 1]);
    items.push_back(std::move(item));
  }
  return render(is_of_one_episode(questions) ? prompts.batch : prompts.flush,
                {{"items", std::move(items)}});
}

Result<inference::ChatRequest> Asker::request_for(const Prompts& prompts,
                                                  const Question& question) const {
  return render(prompts.single, question.context);
}

Result<inference::ChatRequest> Asker::render(PromptRole prompt, const Json& context) const {
  const auto version = prompts_.newest_version(prompt);
  if (!version) return fail(EnrichError::stage_context("no registered prompt version for stage"));
  auto rendered = TRY(prompts_.render(prompt, *version, context));
  return inference::ChatRequest::user_prompt(role_, model_, std::move(rendered.version),
                                             std::move(rendered.text));
}

}  // namespace kelbrant::enrich
