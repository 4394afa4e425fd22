// Compares random write scripts with a plain model of the graph. The statements of a script see
// what those before them have changed, however they look for it: by scans, by indexes, or along
// relationships. And a script that breaks off and is repeated is executed once.
//
// The scripts are the same in every run. KELBRANT_TEST_SEED=2 and so on make others.

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <stop_token>
#include <string>
#include <utility>
#include <vector>

#include <fmt/core.h>
#include <fmt/ranges.h>

#include "base/random.h"
#include "base/testing/fault_file_system.h"
#include "base/testing/test.h"
#include "base/threads/mutex.h"
#include "exec/engine.h"
#include "exec/outcome.h"
#include "graph/names.h"
#include "storage/keys.h"
#include "storage/scan.h"
#include "storage/testing/samples.h"
#include "storage/uuid.h"
#include "wire/codec.h"

namespace kelbrant::exec {
namespace {

constexpr uint64_t kUsualSeed = 1;

constexpr std::string_view kLabels[] = {"Entity", "Saga", "Other"};
constexpr std::string_view kTypes[] = {"R", "T"};
// The first three are indexed, and a new node has default values for them.
constexpr std::string_view kKeys[] = {"name", "group_id", "created_at", "x"};

// A value as Cypher shows it; null if it is empty.
using Shown = std::string;

struct PlainNode {
  std::set<std::string, std::less<>> labels;
  std::map<std::string_view, Shown> properties = {
      {"name", "''"}, {"group_id", "''"}, {"created_at", "0"}};
};

struct PlainEdge {
  char from;
  char to;
  std::string type;
  Shown w;
};

struct PlainGraph {
  std::map<char, PlainNode> nodes;
  std::map<char, PlainEdge> edges;

  void remove(char node) {
    nodes.erase(node);
    std::erase_if(edges, [&](const auto& edge) {
      return edge.second.from == node || edge.second.to == node;
    });
  }
};

char random_node(Random& random) { return static_cast<char>('a' + random.below(6)); }
char random_edge(Random& random) { return static_cast<char>('r' + random.below(5)); }

// (n:Entity|Saga {name: 'a'})
struct NodeTest {
  explicit NodeTest(Random& random) {
    for (const std::string_view label : kLabels) {
      if (random.one_in(3)) labels.push_back(label);
    }
    if (random.one_in(3)) return;
    if (random.one_in(6)) {
      uuid = random_node(random);
    } else {
      key = kKeys[random.below(std::size(kKeys))];
      value = value_of(key, random);
    }
    is_in_where = random.one_in(2);
  }

  static Shown value_of(std::string_view key, Random& random) {
    if (key == "name" || key == "group_id")
      return random.one_in(5) ? "''" : random.one_in(2) ? "'a'" : "'b'";
    return std::to_string(random.below(3));
  }

  std::string text(std::string_view name) const {
    const std::string labeled =
        labels.empty() ? std::string(name) : fmt::format("{}:{}", name, fmt::join(labels, "|"));
    if (key.empty() && !uuid) return fmt::format("({})", labeled);
    return uuid ? fmt::format("({} {{uuid: ${}}})", labeled, *uuid)
                : fmt::format("({} {{{}: {}}})", labeled, key, value);
  }

  // A whole MATCH clause, perhaps with the condition in a WHERE.
  std::string match(std::string_view name) const {
    if (key.empty() || !is_in_where) return "MATCH " + text(name);
    NodeTest labeled = *this;
    labeled.key = "";
    return fmt::format("MATCH {} WHERE {}.{} = {}", labeled.text(name), name, key, value);
  }

  bool admits(char id, const PlainNode& node) const {
    if (uuid && *uuid != id) return false;
    const bool has_label = labels.empty() || std::ranges::any_of(labels, [&](auto label) {
                             return node.labels.contains(label);
                           });
    if (!has_label || key.empty()) return has_label;
    const auto property = node.properties.find(key);
    return property != node.properties.end() && property->second == value;
  }

  std::vector<std::string_view> labels;
  std::string_view key;
  Shown value;
  std::optional<char> uuid;
  bool is_in_where = false;
};

// A statement, and what it does to the plain graph. `run` returns the number of rows.
struct Statement {
  std::string text;
  std::function<uint64_t(PlainGraph&)> run;
};

// What a SET clause does to the node n.
struct Assignment {
  explicit Assignment(Random& random) {
    if (random.one_in(5)) {
      counts = true;
      text = "n.x = coalesce(n.x, 0) + 1";
    } else if (random.one_in(3)) {
      label = kLabels[random.below(std::size(kLabels))];
      text = fmt::format("n:{}", label);
    } else {
      key = kKeys[random.below(std::size(kKeys))];
      value = NodeTest::value_of(key, random);
      replaces = random.one_in(4);
      text = replaces ? fmt::format("n = {{{}: {}}}", key, value)
                      : fmt::format("n.{} = {}", key, value);
    }
  }

  // Every row sees the node as it was found, also if others have changed it since.
  void apply(PlainNode& node, const PlainNode& found) const {
    if (!label.empty()) node.labels.emplace(label);
    if (replaces) node.properties = PlainNode().properties;
    if (!key.empty()) node.properties[key] = value;
    if (counts) {
      const auto x = found.properties.find("x");
      node.properties["x"] =
          std::to_string(x == found.properties.end() ? 1 : std::stoi(x->second) + 1);
    }
  }

  std::string text;
  std::string_view label;
  std::string_view key;
  Shown value;
  bool replaces = false;
  bool counts = false;
};

Statement create(Random& random) {
  const char id = random_node(random);
  PlainNode node;
  std::string labels;
  std::string properties;
  for (const std::string_view label : kLabels) {
    if (random.one_in(2) && node.labels.empty()) node.labels.emplace(label);
  }
  for (const std::string_view label : node.labels) labels += fmt::format(":{}", label);
  for (const std::string_view key : kKeys) {
    if (random.one_in(2)) continue;
    node.properties[key] = NodeTest::value_of(key, random);
    properties += fmt::format(", {}: {}", key, node.properties[key]);
  }
  const bool replaces = random.one_in(2);
  return {fmt::format("{} (n{} {{uuid: ${}{}}})", replaces ? "CREATE" : "MERGE", labels, id,
                      properties),
          [=](PlainGraph& graph) -> uint64_t {
            if (replaces) graph.nodes.erase(id);
            graph.nodes.try_emplace(id, node);
            return 1;
          }};
}

// An edge that exists gets other ends.
Statement create_pair(Random& random) {
  const char from = random_node(random);
  const char to = random_node(random);
  const char edge = random_edge(random);
  const std::string_view type = kTypes[random.below(2)];
  return {fmt::format("CREATE ({{uuid: ${}}})-[:{} {{uuid: ${}}}]->({{uuid: ${}}})", from, type,
                      edge, to),
          [=](PlainGraph& graph) -> uint64_t {
            graph.nodes[from] = {};
            graph.nodes[to] = {};
            graph.edges[edge] = {from, to, std::string(type), ""};
            return 1;
          }};
}

Statement link(Random& random) {
  const char from = random_node(random);
  const char to = random_node(random);
  const char edge = random_edge(random);
  const std::string_view type = kTypes[random.below(2)];
  return {fmt::format("MATCH (a {{uuid: ${}}}) MATCH (b {{uuid: ${}}}) "
                      "MERGE (a)-[:{} {{uuid: ${}}}]->(b)",
                      from, to, type, edge),
          [=](PlainGraph& graph) -> uint64_t {
            if (!graph.nodes.contains(from) || !graph.nodes.contains(to)) return 0;
            graph.edges.try_emplace(edge, PlainEdge{from, to, std::string(type), ""});
            return 1;
          }};
}

// `in_parts` commits a few nodes at a time. If that breaks off, a repetition finds the rest: of the
// nodes that are done, it matches either all or none.
Statement change_nodes(Random& random, bool in_parts = false) {
  const NodeTest test(random);
  const Assignment assignment(random);
  const bool removes = random.one_in(8);
  std::string change = removes ? "DETACH DELETE n" : "SET " + assignment.text;
  if (in_parts) {
    change =
        fmt::format("CALL (n) {{ {} }} IN TRANSACTIONS OF {} ROWS", change, random.between(1, 4));
  }
  return {fmt::format("{} {}", test.match("n"), change), [=](PlainGraph& graph) {
            std::vector<char> found;
            for (const auto& [id, node] : graph.nodes) {
              if (test.admits(id, node)) found.push_back(id);
            }
            for (const char id : found) {
              if (removes) {
                graph.remove(id);
              } else {
                assignment.apply(graph.nodes[id], PlainNode(graph.nodes[id]));
              }
            }
            return in_parts ? 0 : found.size();
          }};
}

// One or two hops, and then a change of the last node or of the first edge.
Statement follow_edges(Random& random) {
  enum Direction { kOut, kIn, kBoth };
  struct Hop {
    char edge;
    char node;
  };
  const NodeTest first(random);
  const NodeTest last(random);
  const auto direction = static_cast<Direction>(random.below(3));
  const std::string_view type = random.one_in(2) ? kTypes[random.below(2)] : "";
  const bool is_long = random.one_in(3);
  // Unlike "*1..2", two hops may follow one edge twice.
  const bool is_written_out = is_long && random.one_in(3);
  std::optional<char> only;  // this edge
  if (!is_long && random.one_in(4)) only = random_edge(random);
  const Assignment assignment(random);
  const Shown w = std::to_string(random.below(3));
  const uint64_t action = is_long ? 0 : random.below(3);

  const std::string edge = fmt::format("[r{}{}{}{}]", type.empty() ? "" : ":", type,
                                       is_long && !is_written_out ? "*1..2" : "",
                                       only ? fmt::format(" {{uuid: ${}}}", *only) : "");
  const std::string changes[] = {"SET " + assignment.text, "SET r.w = " + w, "DELETE r"};
  const auto hops = [=](const PlainGraph& graph, char node) {
    std::vector<Hop> hops;
    for (const auto& [id, edge] : graph.edges) {
      if ((!type.empty() && edge.type != type) || (only && *only != id)) continue;
      if (direction != kIn && edge.from == node) hops.push_back({id, edge.to});
      const bool is_new = direction == kIn || edge.from != edge.to;
      if (direction != kOut && edge.to == node && is_new) hops.push_back({id, edge.from});
    }
    return hops;
  };
  std::string hop =
      fmt::format("{}-{}-{}", direction == kIn ? "<" : "", edge, direction == kOut ? ">" : "");
  if (is_written_out) hop = hop + "()" + std::string(hop).replace(hop.find("[r"), 2, "[");
  const std::string matches[] = {
      fmt::format("MATCH {}{}{}", first.text(""), hop, last.text("n")),
      fmt::format("{} MATCH (m){}{}", first.match("m"), hop, last.text("n")),
      fmt::format("{} MATCH {}{}(n)", last.match("n"), first.text(""), hop),
      fmt::format("{} {} MATCH (m){}(n)", first.match("m"), last.match("n"), hop)};
  return {fmt::format("{} {}", matches[random.below(4)], changes[action]), [=](PlainGraph& graph) {
            std::vector<Hop> found;
            for (const auto& [id, node] : graph.nodes) {
              if (!first.admits(id, node)) continue;
              for (const Hop& hop : hops(graph, id)) {
                if (!is_written_out && last.admits(hop.node, graph.nodes.at(hop.node))) {
                  found.push_back(hop);
                }
                if (!is_long) continue;
                for (const Hop& next : hops(graph, hop.node)) {
                  if (next.edge == hop.edge && !is_written_out) continue;
                  if (last.admits(next.node, graph.nodes.at(next.node))) found.push_back(next);
                }
              }
            }
            const std::map<char, PlainNode> before = graph.nodes;
            for (const auto& [edge, node] : found) {
              if (action == 0) assignment.apply(graph.nodes.at(node), before.at(node));
              if (action == 1) graph.edges.at(edge).w = w;
              if (action == 2) graph.edges.erase(edge);
            }
            return found.size();
          }};
}

Statement random_statement(Random& random) {
  switch (random.below(10)) {
    case 0:
    case 1:
      return create(random);
    case 2:
      return create_pair(random);
    case 3:
      return link(random);
    case 4:
    case 5:
    case 6:
      return change_nodes(random);
    default:
      return follow_edges(random);
  }
}

std::string shown_plainly(const PlainGraph& graph) {
  const auto literal = [](const auto& properties, std::string_view key) {
    const auto found = properties.find(key);
    return found == properties.end() ? Shown("null") : found->second;
  };
  std::string shown;
  for (const auto& [id, node] : graph.nodes) {
    shown += fmt::format("{}:{} {} {} {} {}\n", id, fmt::join(node.labels, ":"),
                         literal(node.properties, "name"), literal(node.properties, "group_id"),
                         literal(node.properties, "created_at"), literal(node.properties, "x"));
  }
  for (const auto& [id, edge] : graph.edges) {
    shown += fmt::format("{}-{}:{}->{} {}\n", edge.from, id, edge.type, edge.to, edge.w);
  }
  return shown;
}

// What is stored, in the same form.
std::string shown_stored(Engine& engine) {
  rivize::Txn txn = engine.store().begin();
  const storage::SchemaRegistry& names = engine.store().names();
  const auto letter = [](ByteView uuid) { return uuid.back(); };
  PlainGraph graph;
  must(storage::scan_prefix(
      txn, engine.store()[storage::Cf::kGNode], storage::keys::shard_prefix(engine.shard()),
      [&](ByteView, ByteView row) {
        const auto record = must(wire::decode<pb::NodeRecord>(row));
        PlainNode& node = graph.nodes[letter(record.uuid)];
        for (const uint32_t label : record.labels) node.labels.emplace(*names.label_name(label));
        node.properties["name"] = fmt::format("'{}'", record.name);
        node.properties["group_id"] = fmt::format("'{}'", record.group_id);
        node.properties["created_at"] = std::to_string(record.created_at_us);
        if (const pb::PValue* x = record.attributes.get("x")) {
          node.properties["x"] = std::to_string(*must(storage::from_pvalue(*x)).get_if<int64_t>());
        }
      }));
  must(storage::scan_prefix(
      txn, engine.store()[storage::Cf::kGEdge], storage::keys::shard_prefix(engine.shard()),
      [&](ByteView, ByteView row) {
        const auto record = must(wire::decode<pb::EdgeRecord>(row));
        const pb::PValue* w = record.attributes.get("w");
        graph.edges[letter(record.edge_uuid)] = {
            letter(record.src), letter(record.dst), std::string(*names.etype_name(record.etype)),
            w ? std::to_string(*must(storage::from_pvalue(*w)).get_if<int64_t>()) : ""};
      }));
  return shown_plainly(graph);
}

struct Script {
  std::string text;
  std::vector<uint64_t> rows;  // of each statement
  std::string before;          // the graph, for messages

  void add(const Statement& statement, PlainGraph& graph) {
    text += (text.empty() ? "" : "; ") + statement.text;
    rows.push_back(statement.run(graph));
  }
};

Script random_script(Random& random, PlainGraph& graph, bool may_begin_in_parts = false) {
  Script script{.before = shown_plainly(graph)};
  if (may_begin_in_parts && random.one_in(3)) script.add(change_nodes(random, true), graph);
  for (uint64_t left = random.between(script.rows.empty() ? 2 : 0, 4); left > 0; --left) {
    script.add(random_statement(random), graph);
  }
  return script;
}

std::vector<uint64_t> rows_of(const ExecOutcome& outcome) {
  std::vector<uint64_t> rows;
  for (const StatementSummary& done : outcome.summary->statements) {
    rows.push_back(done.rows_affected);
  }
  return rows;
}

Params all_uuids() {
  Params uuids;
  for (char letter = 'a'; letter <= 'z'; ++letter) {
    uuids.try_emplace(std::string(1, letter),
                      storage::Value(storage::uuid_text(storage::numbered_uuid(letter))));
  }
  return uuids;
}

TEST(RandomScripts, SeeTheirOwnChanges) {
  const uint64_t seed = test_seed(kUsualSeed);
  FaultFileSystem disk(seed);
  const auto engine = must(Engine::open("/shard", {}, disk));
  const Params uuids = all_uuids();
  Random random(seed);
  PlainGraph graph;
  for (int i = 0; i < 1000; ++i) {
    const Script script = random_script(random, graph);
    const ExecOutcome outcome = must(engine->execute(script.text, uuids));
    ASSERT_EQ(rows_of(outcome), script.rows) << script.text << "\non\n" << script.before;
    ASSERT_EQ(shown_stored(*engine), shown_plainly(graph)) << script.text << "\non\n"
                                                           << script.before;
  }
}

// A node whose calls break off at any operation on its disk: the caller leaves, or the process
// dies, or the power fails.
class FragileNode {
 public:
  explicit FragileNode(uint64_t seed) : random_(seed) {
    start(std::make_unique<FaultFileSystem>(seed));
  }

  Engine& engine() { return *engine_; }

  // The rows of each statement, as they are answered; nothing if the caller gets no answer.
  std::optional<std::vector<uint64_t>> call(const Script& script, const Bytes& request_id) {
    const auto encode = [](const ExecOutcome& outcome) {
      const std::vector<uint64_t> rows = rows_of(outcome);
      return Bytes(rows.begin(), rows.end());
    };
    const std::stop_token caller = prepare_fault();
    const auto outcome = engine_->execute(
        script.text, uuids_,
        {.request = {.id = request_id, .digest = script.text, .encode = encode}, .stop = caller});
    if (auto left = what_is_left()) {
      engine_.reset();
      start(std::move(left));
      return std::nullopt;
    }
    if (!outcome) {
      EXPECT_TRUE(caller.stop_requested()) << outcome.error().message();
      return std::nullopt;
    }
    if (!outcome->first_answer) return rows_of(*outcome);
    return std::vector<uint64_t>(outcome->first_answer->begin(), outcome->first_answer->end());
  }

 private:
  void start(std::unique_ptr<FaultFileSystem> disk) {
    disk_ = std::move(disk);
    engine_ = must(Engine::open("/shard", {}, *disk_));
    disk_->after_each([this](const FileOperation&) {
      const MutexLock lock(mutex_);
      if (operations_left_ == 0 || --operations_left_ > 0) return;
      if (fault_ == 0) caller_.request_stop();
      if (fault_ == 1) left_ = disk_->copy_after_kill();
      if (fault_ == 2) left_ = disk_->copy_after_power_cut();
    });
  }

  std::stop_token prepare_fault() {
    const MutexLock lock(mutex_);
    fault_ = random_.below(4);  // perhaps none
    operations_left_ = random_.between(1, 12);
    caller_ = std::stop_source();
    return caller_.get_token();
  }

  std::unique_ptr<FaultFileSystem> what_is_left() {
    const MutexLock lock(mutex_);
    operations_left_ = 0;
    return std::move(left_);
  }

  const Params uuids_ = all_uuids();
  Random random_;

  Mutex mutex_;
  uint64_t fault_ GUARDED_BY(mutex_) = 0;
  uint64_t operations_left_ GUARDED_BY(mutex_) = 0;  // until the fault
  std::stop_source caller_ GUARDED_BY(mutex_);
  std::unique_ptr<FaultFileSystem> left_ GUARDED_BY(mutex_);

  std::unique_ptr<FaultFileSystem> disk_;
  std::shared_ptr<Engine> engine_;
};

TEST(RandomScripts, AreDoneOnceHoweverOftenTheyBreakOff) {
  const uint64_t seed = test_seed(kUsualSeed);
  FragileNode node(seed);
  Random random(seed);
  PlainGraph graph;
  std::vector<Script> scripts;
  const auto ask_until_answered = [&](uint64_t number) {
    const Script& script = scripts[number];
    const Bytes request_id = storage::numbered_uuid(number).to_bytes();
    std::optional<std::vector<uint64_t>> rows;
    while (!rows) rows = node.call(script, request_id);
    EXPECT_EQ(*rows, script.rows) << script.text << "\non\n" << script.before;
    EXPECT_EQ(shown_stored(node.engine()), shown_plainly(graph)) << script.text << "\non\n"
                                                                 << script.before;
  };
  for (uint64_t i = 0; i < 250 && !HasFailure(); ++i) {
    scripts.push_back(random_script(random, graph, true));
    ask_until_answered(i);
    ask_until_answered(random.below(i + 1));
  }
}

}  // namespace
}  // namespace kelbrant::exec
