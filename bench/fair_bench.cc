// fair_bench DIR [WORK...]: fairness: whether the work of one caller holds up the others.
//
// A shard has 1,000 groups, and eight callers add turns, read points and search in them all the
// time. Beside them something large is done in one more group, in two sizes, the second four times
// the first:
//
//   product     a script that writes to what it finds in a cross product
//   search-text a script that looks for a long text in one that is twice as long
//   script      four scripts at a time of so many bytes
//   quote       a search for a quoted text of so many bytes
//   wipe        a group of so many turns is wiped
//   postings    the full-text index is wiped, which has so many entities of one group
//   pack        a pack of so many records is removed
//   replay      REPLAY twice: the second finds nothing to write
//   dreams      ABSTRACTION in so many groups at once, beside jobs that do nothing
//   turn        a turn of so many bytes is enriched, beside short ones of the other groups
//
// For each kind of call, the line of a size gives the time within which 99 % of them were answered,
// and the longest. No call may take a second. Where the longest takes more than 0.3 s, it may take
// at most 1.5 times as long for the larger size. An errand, which takes its time, is only shown.
// What deletes may take 100 MiB more memory than the node, whose budget is 256 MiB, held before.
// Otherwise the program ends with status 1.

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <functional>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include <fmt/core.h>

#include "base/clock.h"
#include "base/random.h"
#include "instant_models.h"
#include "pack/installed/remover.h"
#include "pack_node.h"
#include "real_node.h"
#include "wire/pb/admin.h"
#include "wire/pb/admin_inspect.h"
#include "wire/pb/query.h"
#include "workloads.h"

namespace kelbrant::bench {
namespace {

using namespace std::chrono_literals;
using std::chrono::milliseconds;
using std::chrono::steady_clock;

constexpr uint64_t kGroups = 1'000;
constexpr uint64_t kPeople = 10;  // in each
constexpr int kCallers = 8;
constexpr auto kGivesUpAfter = 30s;
const std::string kBusy = "busy";  // the group whose work is large

bool all_musts_hold = true;

struct Place {
  wire::Channel channel;
  pid_t process = 0;
};

std::string group(uint64_t number) { return fmt::format("group-{}", number); }

// --- What the groups hold ---

// The uuids of a group's nodes are this and a number of twelve digits.
std::string uuid_prefix(uint64_t group) { return fmt::format("{:08x}-0000-4000-8000-", group); }
constexpr uint64_t kFirstNumber = 100'000'000'000;

using Parameters = std::map<std::string, pb::google::Value>;

wire::CallResult<pb::CypherResponse> run_script(const Place& place, std::string script,
                                                Parameters parameters = {},
                                                milliseconds timeout = kGivesUpAfter) {
  pb::CypherRequest request{.query = std::move(script), .params = pb::google::Struct{}};
  for (auto& [name, value] : parameters) request.params->fields[name] = std::move(value);
  return place.channel.call(pb::QueryService::kExecuteCypher, request, {.timeout = timeout});
}

pb::google::Value numbers(uint64_t first, uint64_t count) {
  pb::google::ListValue list;
  for (uint64_t i = first; i < first + count; ++i) {
    list.values.push_back(pb::google::Value::number_value(static_cast<double>(i)));
  }
  return pb::google::Value::list_value(std::move(list));
}

// Adds `count` nodes with texts.
void add_people(const Place& place, const std::string& group_id, uint64_t prefix, uint64_t count) {
  constexpr uint64_t kAtOnce = 2'000;
  for (uint64_t first = 0; first < count; first += kAtOnce) {
    must(run_script(
        place,
        "UNWIND $numbers AS i CREATE (:Entity {uuid: $prefix + toString(i), group_id: $group_id, "
        "created_at: $now, name: 'Person ' + toString(i % 1000), "
        "summary: 'Has met number ' + toString(i) + ' and likes walks along the river'})",
        {{"group_id", pb::google::Value::string_value(group_id)},
         {"now", pb::google::Value::number_value(static_cast<double>(Clock::system().now_us()))},
         {"prefix", pb::google::Value::string_value(uuid_prefix(prefix))},
         {"numbers", numbers(kFirstNumber + first, std::min(kAtOnce, count - first))}}));
  }
}

// Calls `work` for each number below `count`, on many threads.
void each_at_once(uint64_t count, int threads, const std::function<void(uint64_t)>& work) {
  std::atomic<uint64_t> next = 0;
  std::vector<std::jthread> workers;
  for (int i = 0; i < threads; ++i) {
    workers.emplace_back([&] {
      for (uint64_t number; (number = next++) < count;) work(number);
    });
  }
}

// Most turns are not enriched (`kDisabled`), so that the models do not set the pace.
pb::AddEpisodeRequest turn(const std::string& group_id, uint64_t session, std::string text,
                           pb::EnrichMode mode = pb::EnrichMode::kDisabled) {
  return {.group_id = group_id,
          .session_id = std::to_string(session),
          .content = std::move(text),
          .enrich_mode = mode};
}

void add_turns(const Place& place, uint64_t count) {
  each_at_once(count, 64, [&](uint64_t number) {
    must(
        place.channel.call(pb::MemoryService::kAddEpisode,
                           turn(kBusy, number % 100,
                                fmt::format("Number {} went for a walk along the river", number))));
  });
}

// --- The others ---

// A slow request that the other callers make now and then, beside their short calls.
using Errand = std::function<void(const Place& place, const std::string& group_id)>;

constexpr std::array kKinds = {"add", "read", "search", "errand"};
using Waits = std::array<std::vector<double>, kKinds.size()>;  // in milliseconds, of each kind

void call_as_others(const Place& place, uint64_t seed, const std::atomic<bool>& is_done,
                    Waits& waits) {
  Random random(seed);
  const auto time = [&](size_t kind, const auto& call) {
    const auto start = steady_clock::now();
    const auto answer = call();
    waits[kind].push_back(seconds_since(start) * 1000);
    if (!answer) log_line("{}: {}", kKinds[kind], answer.error().message());
    std::this_thread::sleep_for(2ms);
  };
  while (!is_done) {
    const uint64_t number = random.below(kGroups);
    time(0, [&] {
      return place.channel.call(pb::MemoryService::kAddEpisode,
                                turn(group(number), seed, "Ada met Bob and Carl"),
                                {.timeout = kGivesUpAfter});
    });
    time(1, [&] {
      const std::string uuid =
          uuid_prefix(number) + std::to_string(kFirstNumber + random.below(kPeople));
      return run_script(place, "MATCH (n:Entity {uuid: $uuid}) RETURN n.name",
                        {{"uuid", pb::google::Value::string_value(uuid)}});
    });
    time(2, [&] {
      const pb::SearchRequest request{
          .group_ids = {group(number)},
          .query = "who likes the river",
          .recipe = pb::SearchRecipe{.retrievers = {{.kind = pb::RetrieverKind::kBm25,
                                                     .index = "node_name_and_summary"}}},
          .limit = 10};
      return place.channel.call(pb::QueryService::kSearch, request, {.timeout = kGivesUpAfter});
    });
  }
}

// The response times of the other callers while `work` goes on, and for at least three seconds.
Waits waits_during(const Place& place, const Errand& errand, const std::function<void()>& work) {
  std::atomic<bool> is_done = false;
  std::array<Waits, kCallers + 1> waits;
  {
    std::vector<std::jthread> callers;
    for (int i = 0; i < kCallers; ++i) {
      callers.emplace_back([&, i] { call_as_others(place, i, is_done, waits[i]); });
    }
    if (errand) {
      callers.emplace_back([&] {
        for (uint64_t i = 0; !is_done; ++i) {
          const auto start = steady_clock::now();
          errand(place, group(i % kGroups));
          waits[kCallers].back().push_back(seconds_since(start) * 1000);
        }
      });
    }
    const auto start = steady_clock::now();
    work();
    std::this_thread::sleep_until(start + 3s);
    is_done = true;
  }
  Waits all;
  for (const Waits& one : waits) {
    for (size_t kind = 0; kind < all.size(); ++kind) {
      all[kind].insert(all[kind].end(), one[kind].begin(), one[kind].end());
    }
  }
  return all;
}

// Returns the longest wait for an answer, without errands.
double print(const std::string& when, Waits waits) {
  double longest = 0;
  fmt::print("{:<24}", when);
  for (size_t kind = 0; kind < waits.size(); ++kind) {
    std::vector<double>& times = waits[kind];
    if (times.empty()) continue;
    std::ranges::sort(times);
    if (kind + 1 < waits.size()) longest = std::max(longest, times.back());
    fmt::print(" {} {:.1f}, {:.0f} ms  ", kKinds[kind], times[times.size() * 99 / 100],
               times.back());
  }
  return longest;
}

// --- The work ---

struct Work {
  uint64_t size = 0;  // and four times as much
  std::function<void(const Place& place, uint64_t size)> prepare = {};
  std::function<void(const Place& place, uint64_t size)> run;
  Errand errand = {};
  bool deletes = false;
};

double memory_mib(const Place& place, std::string_view line) {
  std::ifstream status(fmt::format("/proc/{}/status", place.process));
  for (std::string word; status >> word;) {
    if (word == line && status >> word) return std::stod(word) / 1024;
  }
  return 0;
}

void measure(const Place& place, const Work& work) {
  each_at_once(kGroups, 16,
               [&](uint64_t number) { add_people(place, group(number), number, kPeople); });
  print("nothing", waits_during(place, work.errand, [] {}));
  fmt::print("\n");

  std::optional<double> smaller;
  for (const uint64_t size : {work.size, 4 * work.size}) {
    if (work.prepare) work.prepare(place, size);
    const double before = memory_mib(place, "VmRSS:");
    std::ofstream(fmt::format("/proc/{}/clear_refs", place.process)) << 5;  // the peak starts anew
    double seconds = 0;
    const Waits waits = waits_during(place, work.errand,
                                     [&] { seconds = seconds_of([&] { work.run(place, size); }); });
    const double longest = print(fmt::format("{:<13}{} in {:.1f} s", "", size, seconds), waits);
    const double mib = std::max(memory_mib(place, "VmHWM:") - before, 0.0);
    const bool grows = smaller && longest > 300 && longest > 1.5 * *smaller;
    const bool is_missed = longest > 1000 || grows || (work.deletes && mib > 100);
    fmt::print(" {:.0f} MiB{}\n", mib, is_missed ? "  MISSED" : "");
    std::fflush(stdout);
    if (is_missed) all_musts_hold = false;
    smaller = longest;
  }
}

void in_real_node(const std::string& dir, const Work& work) {
  const RealNode node(dir);
  measure({node.channel(), node.pid()}, work);
}

// The script may fail, since it may exceed a limit.
void run_large_script(const Place& place, std::string script) {
  const auto answer = run_script(place, std::move(script));
  if (!answer) log_line("the script has failed: {}", answer.error().message());
}

void product(const std::string& dir) {
  in_real_node(
      dir,
      {.size = 750,
       .prepare =
           [](const Place& place, uint64_t size) {
             must(run_script(place, "MATCH (n:Item) DETACH DELETE n"));
             must(run_script(place,
                             "UNWIND $numbers AS i CREATE (:Item {uuid: '00000000-0000-4000-8000-' "
                             "+ toString(100000000000 + i), x: i, y: i, "
                             "z: i % 1000, group_id: 'busy'})",
                             {{"numbers", numbers(1, size)}}));
           },
       .run =
           [](const Place& place, uint64_t) {
             run_large_script(place,
                              "MATCH (a:Item), (b:Item), (c:Item) "
                              "WHERE a.x = b.y + 1 AND c.z = 5 SET a.q = 1");
           }});
}

void search_text(const std::string& dir) {
  in_real_node(dir, {.size = 1 << 22, .run = [](const Place& place, uint64_t size) {
                       std::string script = "UNWIND ['aaaaaaaa'] AS s";
                       for (uint64_t length = 16; length < size; length *= 2) {
                         script += " WITH s + s AS s";
                       }
                       run_large_script(place, script +
                                                   " WITH s AS h, s + s AS s "
                                                   "RETURN s CONTAINS (h + 'b')");
                     }});
}

void script(const std::string& dir) {
  in_real_node(dir, {.size = 900'000, .run = [](const Place& place, uint64_t size) {
                       std::string text = "UNWIND [0] AS x RETURN size([0";
                       while (text.size() + 2 < size) text += ",1";
                       each_at_once(4, 4, [&](uint64_t) { run_large_script(place, text + "])"); });
                     }});
}

void quote(const std::string& dir) {
  in_real_node(
      dir, {.size = 900'000, .run = [](const Place& place, uint64_t size) {
              std::string text = "\"";
              for (uint64_t i = 0; text.size() < size; ++i) text += fmt::format("w{} ", i);
              (void)place.channel.call(
                  pb::QueryService::kSearch,
                  {.group_ids = {group(1)},
                   .query = text + '"',
                   .recipe = pb::SearchRecipe{.retrievers = {{.kind = pb::RetrieverKind::kBm25,
                                                              .index = "node_name_and_summary"}}}},
                  {.timeout = 5s});
            }});
}

void wipe(const std::string& dir) {
  in_real_node(dir, {.size = 50'000,
                     .prepare = add_turns,
                     .run =
                         [](const Place& place, uint64_t) {
                           must(place.channel.call(pb::AdminService::kWipeNamespace,
                                                   {.group_id = kBusy, .confirm = true}));
                         },
                     .deletes = true});
}

void postings(const std::string& dir) {
  in_real_node(
      dir,
      {.size = 10'000,
       .prepare = [](const Place& place,
                     uint64_t size) { add_people(place, kBusy, kGroups + size, size); },
       .run =
           [](const Place& place, uint64_t) {
             must(place.channel.call(pb::AdminService::kWipeData,
                                     {.category = pb::WipeCategory::kPostings, .confirm = true}));
           },
       .deletes = true});
}

// Runs the node in this process, since a server accepts only signed packs.
void pack(const std::string& dir) {
  BenchNode node(dir);
  Bytes cid;
  measure(
      {wire::Channel(node.address()), ::getpid()},
      {.size = 15'000,
       .prepare = [&](const Place&, uint64_t size) { cid = node.install(file_of(size, 100)).cid; },
       .run = [&](const Place&, uint64_t) { must(node.handles().pack_remover->remove(cid)); },
       .deletes = true});
}

Bytes begin_dream(const Place& place, const std::string& group_id, pb::DreamOp op) {
  return must(
             place.channel.call(pb::MemoryService::kTriggerDream, {.group_id = group_id, .op = op}))
      .job_uuid;
}

void wait_for_dream(const Place& place, const std::string& group_id, const Bytes& job) {
  while (must(place.channel.call(pb::MemoryService::kGetDreamStatus,
                                 {.group_id = group_id, .job_uuid = job}))
             .state != pb::DreamState::kDone) {
    std::this_thread::sleep_for(10ms);
  }
}

void dream(const Place& place, const std::string& group_id, pb::DreamOp op) {
  wait_for_dream(place, group_id, begin_dream(place, group_id, op));
}

void replay(const std::string& dir) {
  in_real_node(dir,
               {.size = 100'000,
                .prepare = [](const Place& place,
                              uint64_t size) { add_people(place, kBusy, kGroups + size, size); },
                .run =
                    [](const Place& place, uint64_t) {
                      dream(place, kBusy, pb::DreamOp::kReplay);
                      dream(place, kBusy, pb::DreamOp::kReplay);
                    }});
}

void dreams(const std::string& dir) {
  in_real_node(dir, {.size = kGroups / 4,
                     .run =
                         [](const Place& place, uint64_t size) {
                           std::vector<Bytes> jobs(size);
                           each_at_once(size, 16, [&](uint64_t number) {
                             jobs[number] =
                                 begin_dream(place, group(number), pb::DreamOp::kAbstraction);
                           });
                           for (uint64_t i = 0; i < size; ++i)
                             wait_for_dream(place, group(i), jobs[i]);
                         },
                     .errand =
                         [](const Place& place, const std::string& group_id) {
                           dream(place, group_id, pb::DreamOp::kReuseScorerTrain);
                         }});
}

void let_understand(const Place& place, const std::string& group_id, std::string text) {
  must(place.channel.call(pb::MemoryService::kAddEpisode,
                          turn(group_id, 100, std::move(text), pb::EnrichMode::kBackground)));
  while (must(place.channel.call(pb::AdminInspectService::kGetGroupStats, {.group_id = group_id}))
             .enrich_queue_depth > 0) {
    std::this_thread::sleep_for(5ms);
  }
}

void long_turn(const std::string& dir) {
  const InstantProvider models(20ms);
  const RealNode node(dir);
  connect_models(node.channel(), models.url());
  measure({node.channel(), node.pid()}, {.size = 1 << 17,
                                         .run =
                                             [](const Place& place, uint64_t size) {
                                               std::string text;
                                               while (text.size() < size)
                                                 text += "then they went on along the river ";
                                               let_understand(place, kBusy, std::move(text));
                                             },
                                         .errand =
                                             [](const Place& place, const std::string& group_id) {
                                               let_understand(place, group_id, "Ada met Bob");
                                             }});
}

const Workloads kWorkloads = {
    {"product", product}, {"search-text", search_text}, {"script", script}, {"quote", quote},
    {"wipe", wipe},       {"postings", postings},       {"pack", pack},     {"replay", replay},
    {"dreams", dreams},   {"turn", long_turn}};

}  // namespace
}  // namespace kelbrant::bench

int main(int argc, char** argv) {
  using namespace kelbrant::bench;
  setenv("KELBRANT_MEMORY_BUDGET_BYTES", "268435456", 0);
  const int status = run_workloads("fair_bench", kWorkloads, argc, argv);
  return status != 0 ? status : all_musts_hold ? 0 : 1;
}
