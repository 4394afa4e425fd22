#include "enrich/stages/ask.h"

#include <algorithm>
#include <set>

#include "base/text/excerpt.h"
#include "enrich/stages/turn.h"

namespace kelbrant::enrich {
namespace {

constexpr size_t kMaxQuestions = 64;
constexpr size_t kMaxCharacters = 48'000;

// Cuts what the context quotes of the memory, and returns the characters that are left of it.
size_t cut(Json& context, size_t most) {
  size_t left = 0;
  if (std::string* const text = context.get_ptr<std::string*>()) {
    text->resize(first_characters(*text, most).size());
    left = characters(*text);
  } else if (context.is_structured()) {
    for (auto part = context.begin(); part != context.end(); ++part) {
      if (context.is_array() || part.key() != "turn") left += cut(*part, most);
    }
  }
  return left;
}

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

}  // namespace

// Scripts and packs may have stored texts of any length. Learning writes none that is cut here.
void Asker::shorten(std::vector<Question>& questions) {
  for (Question& question : questions) {
    size_t most = kMaxTextCharacters;
    while (cut(question.context, most) > kMaxCharacters && most > 100) most /= 2;
  }
}

std::string Asker::key_of(const Prompts& prompts, const Question& question) const {
  Json parts = {role_.canonical_name(), model_, question.context};
  for (const PromptRole& prompt : {prompts.single, prompts.batch, prompts.flush}) {
    parts.push_back(prompt.canonical_name());
    parts.push_back(prompts_.newest_version(prompt).value_or(""));
  }
  return inference::to_text(parts);
}

std::vector<Asker::SharedRequest> Asker::shared_requests(
    const Prompts& prompts, std::span<const Question> questions) const {
  std::vector<SharedRequest> requests;
  // Answers are stored with the version of the `single` template. If the operator has overridden
  // only that one, the shared templates would not ask what he wants.
  const bool only_single_is_overridden =
      is_overridden(prompts_.newest_version(prompts.single)) &&
      !is_overridden(
          prompts_.newest_version(is_of_one_episode(questions) ? prompts.batch : prompts.flush));
  if (!only_single_is_overridden) share(prompts, questions, requests);
  return requests;
}

// The size limit is for the rendered request. If it is too large, the questions are halved.
void Asker::share(const Prompts& prompts, std::span<const Question> questions,
                  std::vector<SharedRequest>& requests) const {
  // A single question is left to `ask_alone`.
  if (questions.size() < 2) return;
  if (questions.size() <= kMaxQuestions) {
    auto request = request_for(prompts, questions);
    if (!request) return;
    if (characters(request->messages.front().content) <= kMaxCharacters) {
      requests.push_back({questions, *std::move(request)});
      return;
    }
  }
  const size_t half = questions.size() / 2;
  share(prompts, questions.first(half), requests);
  share(prompts, questions.subspan(half), requests);
}

Result<inference::ChatRequest> Asker::request_for(const Prompts& prompts,
                                                  std::span<const Question> questions) const {
  Json items = Json::array();
  std::set<Json> candidates;  // each once, for templates that show them to all questions
  for (size_t i = 0; i < questions.size(); ++i) {
    Json item = questions[i].context;
    item["index"] = i;
    item["begins_turn"] = i == 0 || !is_of_turn(questions[i], questions[i - 1]);
    const Json* const known = inference::find_member(item, "candidates");
    if (known) candidates.insert(known->begin(), known->end());
    items.push_back(std::move(item));
  }
  return render(is_of_one_episode(questions) ? prompts.batch : prompts.flush,
                {{"items", std::move(items)}, {"candidates", candidates}});
}

Result<inference::ChatRequest> Asker::render(PromptRole prompt, const Json& context) const {
  const auto version = prompts_.newest_version(prompt);
  if (!version) return fail(stage_failed("no registered prompt version for stage"));
  auto rendered = TRY(prompts_.render(prompt, *version, context));
  return inference::ChatRequest::user_prompt(role_, model_, std::move(rendered.version),
                                             std::move(rendered.text));
}

}  // namespace kelbrant::enrich
