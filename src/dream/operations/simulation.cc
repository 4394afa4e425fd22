// SIMULATION projects a plan for the group's first active goal, from the first plan that it has,
// and notes what that takes for granted. It asks no model: it only brings together what is known.

#include <algorithm>
#include <iterator>
#include <set>
#include <utility>
#include <vector>

#include <fmt/core.h>

#include "base/text/excerpt.h"
#include "base/text/text.h"
#include "base/text/utf8.h"
#include "dream/operations/operations.h"
#include "dream/operations/records.h"
#include "enrich/stages/turn.h"
#include "graph/names.h"
#include "graph/text/unicode.h"
#include "storage/uuid.h"

namespace kelbrant::dream {
namespace {

constexpr std::string_view kSimulation = "simulation";
constexpr size_t kMaxMemories = 8;

struct Named {
  Uuid16 uuid;
  std::string name;
};

struct Memory {
  size_t shared_words = 0;
  Uuid16 uuid;
  std::string text;
};

bool comes_before(const Memory& a, const Memory& b) {
  return std::pair(b.shared_words, a.uuid) < std::pair(a.shared_words, b.uuid);
}

// Without what is neither letter nor digit around it.
std::string_view trim_punctuation(std::string_view word) {
  size_t begin = word.size();
  size_t end = 0;
  for (std::string_view rest = word; !rest.empty();) {
    const size_t at = word.size() - rest.size();
    const char32_t letter = take_code_point(rest);
    if (!graph::CharProperties::of(letter).is_alphanumeric()) continue;
    begin = std::min(begin, at);
    end = word.size() - rest.size();
  }
  return begin < end ? word.substr(begin, end - begin) : std::string_view();
}

std::set<std::string> words_of(std::string_view text) {
  std::set<std::string> words;
  for (const std::string_view piece : split_words(text)) {
    std::string word;
    graph::append_lowercase(word, trim_punctuation(piece));
    if (!word.empty()) words.insert(std::move(word));
  }
  return words;
}

struct Projection {
  Uuid16 goal;
  Uuid16 base_plan;
  std::string title;
  std::string summary;
  std::vector<std::string> risks;

  Uuid16 uuid() const {
    return derived_uuid({"kelbrant:dream:simulation:plan:v1", base_plan.view(), goal.view(), title,
                         kZero, summary});
  }
};

Projection project(const Named& goal, const Named& plan, const std::vector<Memory>& memories) {
  Projection projection{
      .goal = goal.uuid,
      .base_plan = plan.uuid,
      .title = fmt::format("speculative: {}", plan.name),
      .summary = fmt::format("speculative projection for goal '{}' seeded from {} memories",
                             goal.name, memories.size())};
  for (const Memory& memory : memories) {
    projection.risks.push_back(fmt::format("unverified assumption: {}", memory.text));
  }
  if (memories.empty()) {
    projection.risks.push_back(
        fmt::format("no supporting memories retrieved for goal '{}'", goal.name));
  }
  return projection;
}

void describe(Attributes& attributes) {
  attributes.insert_or_assign(graph::kSpeculative, pb::PValue::bool_value(true));
  set_synthetic(attributes);
  set_actor(attributes, kSimulation);
}

Result<> write(const Projection& projection, exec::GraphChanges& graph) {
  const Uuid16 uuid = projection.uuid();
  const auto set_uuid = [](pb::NodeRecord& node, std::string_view name, const Uuid16& value) {
    node.attributes.insert_or_assign(name, pb::PValue::string_value(storage::uuid_text(value)));
  };
  if (!TRY(graph.node(uuid))) {
    pb::NodeRecord plan = graph.new_node(uuid, graph.label_id(graph::labels::kPlan));
    plan.name = projection.title;
    plan.summary = projection.summary;
    set_uuid(plan, "base_plan_uuid", projection.base_plan);
    set_uuid(plan, "goal_uuid", projection.goal);
    describe(plan.attributes);
    if (!TRY(graph.put(std::move(plan)))) return {};
  }
  for (uint64_t i = 0; i < projection.risks.size(); ++i) {
    Bytes number;
    append_le(number, i);
    const Uuid16 note_uuid = derived_uuid(
        {"kelbrant:dream:simulation:risknote:v1", uuid.view(), number, projection.risks[i]});
    if (TRY(graph.node(note_uuid))) continue;
    pb::NodeRecord note = graph.new_node(note_uuid, graph.label_id(graph::labels::kRiskNote));
    note.name = projection.risks[i];
    set_uuid(note, "plan_uuid", uuid);
    describe(note.attributes);
    TRY(graph.put(std::move(note)));
  }
  const Uuid16 edge = derived_uuid(
      {"kelbrant:dream:simulation:supersedes:v1", uuid.view(), projection.base_plan.view()});
  return put_supersedes(graph, kSimulation, edge, uuid, projection.base_plan);
}

}  // namespace

Result<DreamPlan> simulate(const DreamStep& step) {
  const storage::SchemaRegistry& names = step.engine->store().names();
  const auto is_goal = [label = names.label_id(graph::labels::kGoal)](const auto& node) {
    return graph::has_label(node, label);
  };
  const auto is_plan = [label = names.label_id(graph::labels::kPlan)](const auto& node) {
    return graph::has_label(node, label);
  };

  std::optional<Named> goal;
  std::optional<Named> plan;
  TRY(each_node(step, kSimulation, [&](const Uuid16& uuid, const pb::NodeRecord& node) -> Result<> {
    const std::string* status = text_at(node.attributes, graph::kStatus);
    if (!goal && is_goal(node) && status && *status == "active") goal = {uuid, node.name};
    if (!plan && is_plan(node) && !is_true(node.attributes, graph::kSpeculative)) {
      plan = {uuid, node.name};
    }
    return {};
  }));
  if (!goal || !plan) return DreamPlan();

  const std::set<std::string> goal_words = words_of(goal->name);
  std::vector<Memory> memories;  // the best so far, in order
  TRY(each_node(step, kSimulation, [&](const Uuid16& uuid, const pb::NodeRecord& node) -> Result<> {
    if (is_goal(node) || is_plan(node) || is_true(node.attributes, graph::kSpeculative)) return {};
    Memory memory{.uuid = uuid};
    memory.text = first_characters(text_of(node), enrich::kMaxTextCharacters);
    memory.shared_words = std::ranges::count_if(
        words_of(memory.text), [&](const std::string& word) { return goal_words.contains(word); });
    const auto place = std::ranges::lower_bound(memories, memory, comes_before);
    memories.insert(place, std::move(memory));
    if (memories.size() > kMaxMemories) memories.pop_back();
    return {};
  }));
  return DreamPlan{
      .changes = 1,
      .write = [projection = project(*goal, *plan, memories)](size_t, exec::GraphChanges& graph) {
        return write(projection, graph);
      }};
}

}  // namespace kelbrant::dream
