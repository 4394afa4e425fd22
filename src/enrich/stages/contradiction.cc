#include "enrich/stages/contradiction.h"

#include <algorithm>
#include <array>
#include <string>
#include <utility>

#include "base/hash/blake3.h"

namespace kelbrant::enrich {
namespace {

// Each pair in the order of its names.
constexpr std::array<std::pair<std::string_view, std::string_view>, 7> kAntonyms = {{
    {"IS_A", "IS_NOT_A"},
    {"HATES", "LOVES"},
    {"CONFIRMS", "REFUTES"},
    {"DISLIKES", "LIKES"},
    {"EXCLUDES", "INCLUDES"},
    {"CONTRADICTS", "SUPPORTS"},
    {"ABSENT_FROM", "PRESENT_IN"},
}};

std::string upper(std::string_view name) {
  std::string upper(name);
  for (char& c : upper) {
    if (c >= 'a' && c <= 'z') c -= 'a' - 'A';
  }
  return upper;
}

}  // namespace

bool structural_contradiction(std::string_view relation, std::string_view other) {
  std::string names[] = {upper(relation), upper(other)};
  std::ranges::sort(names);
  return std::ranges::any_of(kAntonyms, [&](const auto& pair) {
    return pair.first == names[0] && pair.second == names[1];
  });
}

graph::Uuid16 conflict_uuid(const std::set<std::string>& disputed_facts) {
  Blake3 hash;
  hash.update("kelbrant.enrich.conflict.v1");
  for (const std::string& fact : disputed_facts) {
    hash.update(fact).update(std::string_view("\0", 1));
  }
  return graph::Uuid16::from_digest(hash.finalize());
}

inference::Json InvalidationItem::context() const {
  inference::Json shown = inference::Json::array();
  for (const EdgeCandidate& candidate : candidates) {
    shown.push_back({{"uuid", candidate.uuid}, {"name", candidate.name}, {"fact", candidate.fact}});
  }
  return {{"new_fact",
           {{"name", new_fact.name},
            {"fact", new_fact.fact},
            {"source_entity", new_fact.source_entity},
            {"target_entity", new_fact.target_entity}}},
          {"candidates", std::move(shown)}};
}

}  // namespace kelbrant::enrich
