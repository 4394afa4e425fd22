// node_bench DIR: what clients get from a node of one shard, over loopback gRPC, with every write
// on the disk before it is answered.
//
// A disk's speed drifts, so the sides of a comparison take turns in short rounds, and each rate is
// the median of its rounds.

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <functional>
#include <string>
#include <thread>
#include <vector>

#include <fmt/core.h>

#include "base/clock.h"
#include "base/random.h"
#include "base/testing/test.h"
#include "graph/episode.h"
#include "graph/names.h"
#include "service/testing/test_node.h"
#include "storage/testing/samples.h"
#include "storage/uuid.h"

namespace kelbrant::bench {
namespace {

using namespace std::chrono_literals;
using std::chrono::steady_clock;
using Memory = pb::MemoryService;

constexpr int kRounds = 7;
constexpr auto kRoundTime = 500ms;
constexpr uint64_t kItems = 100'000;
constexpr uint64_t kLongSession = 100'000;
constexpr uint64_t kShortSession = 200;

// Answers with the request, without asking the node for anything.
template <typename Request>
constexpr wire::Method<Request, Request, wire::Streaming::kNone> kEcho{
    "/kelbrant.v1.PortTest/EchoPooled"};

struct Side {
  int callers;
  std::function<void(int caller)> call;
  std::vector<double> rates = {};

  double rate() {
    std::ranges::sort(rates);
    return rates[rates.size() / 2];
  }
};

void run_round(Side& side) {
  std::atomic<uint64_t> calls = 0;
  const auto start = steady_clock::now();
  {
    std::vector<std::jthread> callers;
    for (int caller = 0; caller < side.callers; ++caller) {
      callers.emplace_back([&, caller] {
        uint64_t mine = 0;
        for (; steady_clock::now() - start < kRoundTime; ++mine) side.call(caller);
        calls += mine;
      });
    }
  }
  side.rates.push_back(calls / std::chrono::duration<double>(steady_clock::now() - start).count());
}

void run_in_turn(std::vector<Side*> sides) {
  for (int round = 0; round < kRounds; ++round) {
    for (Side* side : sides) run_round(*side);
  }
}

// The two figures and their ratio.
void print(std::string_view workload, double rate, std::string_view other, double other_rate,
           std::string_view goal) {
  fmt::print("{:<14} {:>9.0f}/s   {:<14} {:>9.0f}/s   {:>6.2f}   {}\n", workload, rate, other,
             other_rate, rate / other_rate, goal);
  std::fflush(stdout);
}

pb::SessionMessage turn() {
  return {.content = Bytes(256, 't'), .attention0 = 1, .last_touch_us = Clock::system().now_us()};
}

// Writes effects directly to the engine, some thousand in a batch.
void fill(exec::Engine& engine, uint64_t count,
          const std::function<pb::Effect(uint64_t number)>& effect) {
  for (uint64_t next = 0; next < count;) {
    pb::EffectsBatch batch{.shard_id = engine.shard(), .created_at_us = 1};
    for (const uint64_t end = std::min(count, next + 2000); next < end; ++next) {
      batch.effects.push_back(effect(next));
    }
    must(engine.commit(exec::CommitMode::kBackground, batch));
  }
}

class Bench {
 public:
  explicit Bench(const std::string& dir) : node_(dir) {}

  void episodes() {
    const auto request = [](int caller) {
      return pb::AddEpisodeRequest{.group_id = "g",
                                   .session_id = "session " + std::to_string(caller),
                                   .content = Bytes(256, 't')};
    };
    const auto add = [&](int caller) { must(node_.call(Memory::kAddEpisode, request(caller))); };
    const auto echo = [&](int caller) {
      must(node_.call(kEcho<pb::AddEpisodeRequest>, request(caller)));
    };
    // The same turn, proposed directly to the engine and without looking up a session.
    uint64_t seq = 0;
    const auto propose = [&](int) {
      pb::EffectsBatch batch{.shard_id = node_.engine().shard(), .created_at_us = 1};
      batch.effects.push_back(pb::Effect::append_session_message(
          {.session_uuid = Bytes(16, 'p'), .seq = seq++, .message = turn()}));
      must(node_.engine().commit(exec::CommitMode::kBackground, batch));
    };
    Side one{1, add}, many{64, add}, bare{1, propose}, empty{1, echo};
    run_in_turn({&one, &many, &bare, &empty});
    print("episode-64", many.rate(), "episode-1", one.rate(), "must 2, aim 8");
    print("episode-1", one.rate(), "propose-1", bare.rate(), "aim 0.7");
    print("episode-1", one.rate(), "echo-1", empty.rate(), "");
  }

  // Large requests that share a connection.
  void uploads() {
    const pb::AddEpisodeRequest large{.group_id = "g", .content = Bytes(2 << 20, 't')};
    const auto send = [&](int) { must(node_.call(kEcho<pb::AddEpisodeRequest>, large)); };
    Side one{1, send}, many{8, send};
    run_in_turn({&one, &many});
    print("upload-8", many.rate(), "upload-1", one.rate(), "");
  }

  void buffers() {
    for (const uint64_t length : {kShortSession, kLongSession}) {
      const auto session = graph::session_uuid_from_id("g", std::to_string(length));
      fill(node_.engine(), length, [&](uint64_t seq) {
        return pb::Effect::append_session_message(
            {.session_uuid = session.to_bytes(), .seq = seq, .message = turn()});
      });
    }
    const auto read = [this](uint64_t length) {
      return [this, length](int) {
        const pb::SessionBufferRequest request{"g", std::to_string(length)};
        INVARIANT(must(node_.call(Memory::kGetSessionBuffer, request)).items.size() == 64,
                  "the buffer is full");
      };
    };
    Side brief{1, read(kShortSession)}, endless{1, read(kLongSession)};
    run_in_turn({&brief, &endless});
    print("buffer-short", brief.rate(), "buffer-long", endless.rate(),
          "must be at most 3, aim 1.25");
  }

  void cypher() {
    const Bytes tag = storage::AclTag::group_for("g").to_bytes();
    constexpr std::string_view kItem = "Item";
    must(node_.engine().add_names("g", {&kItem, 1}, {}));
    const uint16_t item = node_.engine().store().names().label_id(kItem);
    fill(node_.engine(), kItems, [&](uint64_t number) {
      return pb::Effect::put_node({.uuid = storage::numbered_uuid(number).to_bytes(),
                                   .labels = {item},
                                   .name = "item " + std::to_string(number),
                                   .group_id = "g",
                                   .acl_tag = tag,
                                   .created_at_us = 1});
    });

    constexpr int kCallers = 64;
    std::vector<Random> random;
    for (int caller = 0; caller < kCallers; ++caller) random.emplace_back(caller);
    const auto request = [&](int caller) {
      const auto uuid = storage::numbered_uuid(random[caller].below(kItems));
      return pb::CypherRequest{
          .query = "MATCH (n:Item {uuid: $u}) RETURN n.name",
          .params = pb::google::Struct{
              {{"u", pb::google::Value::string_value(storage::uuid_text(uuid))}}}};
    };
    Side point{kCallers, [&](int caller) {
                 const auto reply = node_.call(pb::QueryService::kExecuteCypher, request(caller));
                 INVARIANT(must(reply).rows.size() == 1, "every item is found");
               }};
    Side echo{kCallers,
              [&](int caller) { must(node_.call(kEcho<pb::CypherRequest>, request(caller))); }};
    run_in_turn({&point, &echo});
    print("cypher-point", point.rate(), "echo", echo.rate(), "aim 0.5");
  }

 private:
  const service::TestNode node_;
};

}  // namespace
}  // namespace kelbrant::bench

int main(int argc, char** argv) {
  using kelbrant::bench::Bench;
  if (argc != 2) {
    fmt::print(stderr, "usage: node_bench DIR\n");
    return 2;
  }
  Bench bench(argv[1]);
  bench.episodes();
  bench.uploads();
  bench.buffers();
  bench.cypher();
}
