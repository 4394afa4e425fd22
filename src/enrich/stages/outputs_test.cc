#include "enrich/stages/outputs.h"

#include <string>
#include <utility>

#include "base/testing/test.h"

namespace kelbrant::enrich {
namespace {

// What changes if it is read and written again, new members aside.
template <inference::Answer T>
std::string changed(const std::string& stored) {
  const auto output = from_blob<T>(stored);
  if (!output) return error_text(output);
  std::string changes;
  const auto before = inference::Json::parse(stored);
  for (const auto& change : inference::Json::diff(before, inference::to_json_value(*output))) {
    if (change.at("op") != "add") changes += change.dump();
  }
  return changes;
}

// Turns keep them for their next stage while a node is updated. A later form gets a row of its own.
// What is empty here has its members in another row.
TEST(Outputs, OfOlderVersionsStayReadable) {
  const std::pair<std::string (*)(const std::string&), std::string> cases[] = {
      {changed<EntitiesExtractedBlob>, R"({
          "entities": [{"name": "Ada", "entity_type": "Person", "summary": "A cook",
                        "windows": [0]}],
          "extractor": {"profile_id": "chat", "model_id": "m-1", "prompt_version": "v1"},
          "reflexion": {}})"},
      {changed<EntitiesExtractedBlob>, R"({
          "entities": [{"name": "Ada", "entity_type": "Person", "summary": "", "windows": [0],
                        "known": [{"uuid": "ecea68f1-808f-7554-4742-e82ea0612f1f",
                                   "name": "Ada King", "alias": "Ada", "entity_type": "Person",
                                   "summary": "A cook"}],
                        "is_compared": true}],
          "shown": ["ecea68f1-808f-7554-4742-e82ea0612f1f"], "extractor": {}, "reflexion": {}})"},
      {changed<EntitiesResolvedBlob>, R"({
          "resolved_entities": [{"uuid": "ecea68f1-808f-7554-4742-e82ea0612f1f", "name": "Ada",
                                 "entity_type": "Person", "subject": true, "windows": [0]}]})"},
      {changed<FactsExtractedBlob>, R"({
          "facts": [{"uuid": "3874586f-3df3-de2c-156c-c0c68fb1261d",
                     "source": "ecea68f1-808f-7554-4742-e82ea0612f1f",
                     "target": "ef297bf2-a18a-996d-59c0-6e7ca135dd19",
                     "name": "LIKES", "fact": "Ada likes tea.", "window": 1}],
          "resolved_entities": [], "extractor": {}})"},
      {changed<TemporalExtractedBlob>, R"({
          "edges": [], "temporal": [{"t_valid_us": 1, "t_invalid_us": null}], "reference_us": 2,
          "resolved_entities": [], "extractor": {}})"},
      {changed<InvalidatedBlob>, R"({"resolved_entities": [], "invalidator": {}})"}};
  for (const auto& [changes_of, stored] : cases) EXPECT_EQ(changes_of(stored), "") << stored;
}

}  // namespace
}  // namespace kelbrant::enrich
