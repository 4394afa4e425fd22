// ABSTRACTION turns what was done again and again into procedures.

#include <algorithm>
#include <map>
#include <utility>
#include <vector>

#include "dream/episodes.h"
#include "dream/operations/operations.h"
#include "dream/operations/records.h"
#include "graph/names.h"
#include "storage/uuid.h"

namespace kelbrant::dream {
namespace {

constexpr std::string_view kAbstraction = "abstraction";
constexpr uint64_t kMinCandidates = 5;
constexpr size_t kMinSupport = 2;
// The uuids of so many facts take four fifths of the maximum size of a record.
constexpr size_t kMaxFacts = 20'000;

// Who did something, and since when it is known.
struct Member {
  int64_t created_at_us;
  Uuid16 uuid;

  auto operator<=>(const Member&) const = default;
};

struct Procedure {
  Uuid16 uuid;
  std::string title;
  std::set<std::string> facts;   // the uuids of the newest members
  std::vector<Uuid16> narrower;  // stored ones that know only some of the members
};

std::set<std::string> facts_of(const pb::NodeRecord& procedure) {
  std::set<std::string> facts;
  const pb::PValue* value = procedure.attributes.get(graph::kSupportingFacts);
  const pb::PList* list = value ? value->kind.list_value() : nullptr;
  if (!list) return facts;
  for (const pb::PValue& item : list->items) {
    if (const std::string* text = item.kind.string_value()) facts.insert(*text);
  }
  return facts;
}

using StoredProcedures = std::vector<std::pair<Uuid16, std::set<std::string>>>;

// The members come in the order of their uuids.
Procedure procedure_of(const std::string& action, std::vector<Member> members,
                       const StoredProcedures& stored) {
  Bytes uuids;
  std::set<std::string> facts;
  for (const Member& member : members) {
    uuids += member.uuid.view();
    facts.insert(storage::uuid_text(member.uuid));
  }
  Procedure procedure{derived_uuid({"kelbrant:dream:procedure:v1", uuids}), action, {}, {}};
  for (const auto& [uuid, known] : stored) {
    if (uuid != procedure.uuid && known.size() < facts.size() &&
        std::ranges::includes(facts, known)) {
      procedure.narrower.push_back(uuid);
    }
  }
  if (members.size() > kMaxFacts) {
    std::ranges::nth_element(members, members.end() - kMaxFacts);
    members.erase(members.begin(), members.end() - kMaxFacts);
    facts.clear();
    for (const Member& member : members) facts.insert(storage::uuid_text(member.uuid));
  }
  procedure.facts = std::move(facts);
  return procedure;
}

// A procedure that is stored already keeps its counts and its status.
Result<> write(const Procedure& procedure, exec::GraphChanges& graph) {
  auto node = TRY(graph.node(procedure.uuid));
  if (!node) {
    node = graph.new_node(procedure.uuid, graph.label_id(graph::labels::kProcedure));
    node->attributes.insert_or_assign(graph::kSuccessCount, pb::PValue::int_value(0));
    node->attributes.insert_or_assign(graph::kFailureCount, pb::PValue::int_value(0));
    node->attributes.insert_or_assign(graph::kStatus, pb::PValue::string_value("candidate"));
  } else if (!graph.owns(*node)) {
    return {};
  }
  node->name = procedure.title;
  node->attributes.insert_or_assign(graph::kTitle, pb::PValue::string_value(procedure.title));
  node->attributes.insert_or_assign(graph::kSupportingFacts, text_list(procedure.facts));
  set_synthetic(node->attributes);
  set_actor(node->attributes, kAbstraction);
  if (!TRY(graph.put(*std::move(node)))) return {};

  for (const Uuid16& narrower : procedure.narrower) {
    if (!TRY(graph.node(narrower))) continue;
    const Uuid16 edge =
        derived_uuid({"kelbrant:dream:supersedes:v1", procedure.uuid.view(), narrower.view()});
    TRY(put_supersedes(graph, kAbstraction, edge, procedure.uuid, narrower));
  }
  return {};
}

}  // namespace

Result<DreamPlan> abstract(const DreamStep& step) {
  uint64_t candidates = 0;
  std::map<std::string, std::vector<Member>> actions;
  StoredProcedures stored;
  const uint16_t procedure = step.engine->store().names().label_id(graph::labels::kProcedure);
  TRY(each_node(step, kAbstraction,
                [&](const Uuid16& uuid, const pb::NodeRecord& node) -> Result<> {
                  if (graph::has_label(node, procedure)) {
                    stored.emplace_back(uuid, facts_of(node));
                  }
                  const std::string* action = text_at(node.attributes, "action");
                  if (action && node.attributes.contains(kConsolidatedAt)) {
                    ++candidates;
                    actions[*action].push_back({node.created_at_us, uuid});
                  }
                  return {};
                }));
  if (candidates < kMinCandidates) return DreamPlan();

  std::vector<Procedure> procedures;
  for (auto& [action, members] : actions) {
    if (members.size() < kMinSupport) continue;
    procedures.push_back(procedure_of(action, std::move(members), stored));
  }
  std::ranges::sort(procedures, {}, &Procedure::uuid);
  return DreamPlan{
      .changes = procedures.size(),
      .write = [procedures = std::move(procedures)](size_t i, exec::GraphChanges& graph) {
        return write(procedures[i], graph);
      }};
}

}  // namespace kelbrant::dream
