// transport_bench DIR: the cost of replication between processes, which reach each other over
// loopback.
//
//   replicate-N  writes a second of N writers, beside those of members in one process
//   fetch        an image of 512 MiB, and the memory that this takes on either side
//   verify       a signed request, with few and with many nonces remembered
//   meta-commit  a command of the meta group, with few and with many rows stored
//   compact      the longest wait of a writer while the image of a large state is made

#include <atomic>
#include <filesystem>
#include <fstream>
#include <map>
#include <thread>

#include "base/random.h"
#include "base/testing/child_process.h"
#include "meta/testing/test_state.h"
#include "raft/config.h"
#include "raft/net/snapshot_fetcher.h"
#include "raft/net/testing/host_process.h"
#include "raft/net/testing/test_host.h"
#include "raft_workload.h"
#include "storage/key.h"

namespace kelbrant::bench {
namespace {

using namespace std::chrono_literals;
using raft::GroupId;
using raft::NodeId;

constexpr GroupId kGroup = 3;
constexpr int kRounds = 11;
constexpr uint64_t kMiB = 1 << 20;

void print(const std::string& line) {
  fmt::print("{}\n", line);
  std::fflush(stdout);
}

void replicate(const std::string& dir, const std::string& tls) {
  std::map<NodeId, std::unique_ptr<raft::HostProcess>> nodes;
  for (const NodeId id : {1, 2, 3}) {
    nodes[id] = std::make_unique<raft::HostProcess>(id, fmt::format("{}/{}-{}", dir, tls, id),
                                                    raft::HostProcessOptions{.tls = tls});
    for (const auto& [other, node] : nodes) {
      node->set_peer(id, nodes[id]->address());
      nodes[id]->set_peer(other, node->address());
    }
  }
  const raft::HostProcess* leader = nullptr;
  const bool elected = eventually([&] {
    for (const auto& [id, node] : nodes) {
      if (node->leads(kGroup)) leader = node.get();
    }
    return leader != nullptr;
  });
  INVARIANT(elected, "the group elects a leader");

  Group in_memory(fmt::format("{}/{}-memory", dir, tls), {0, 1, 2});
  for (const int writers : {1, 64}) {
    std::vector<double> over_network;
    std::vector<double> through_memory;
    for (int round = 0; round < kRounds; ++round) {
      over_network.push_back(leader->writes_per_second(kGroup, writers));
      through_memory.push_back(writes_per_second(writers, [&] { in_memory.write(); }, 200ms));
    }
    const double ours = median(over_network), theirs = median(through_memory);
    print(
        fmt::format("replicate-{:<3} tls {:<5}{:>7.0f}/s  {:.2f} of members in one process "
                    "({:.0f}/s), goal 0.5",
                    writers, tls, ours, ours / theirs, theirs));
  }
}

// Stages an image, serves it, and reports its memory once the image has been fetched.
CHILD_MAIN(image_server) {
  const raft::TestHost host(1, args[0], {.voters = {1}, .peers = {{2, "127.0.0.1:1"}}});
  const auto snapshots = must(raft::SnapshotStore::open(args[0] + "/raft/snapshots"));
  must(snapshots->create(9, {1, 1}, [](const std::string& path) {
    Random random(1);
    Bytes piece(kMiB, '\0');
    std::ofstream file(path);
    for (int i = 0; i < 512; ++i) {
      for (size_t at = 0; at < piece.size(); at += 8) store_le(piece.data() + at, random.next());
      file << piece;
    }
    return raft::Outcome<>();
  }));
  const uint64_t growth = peak_growth([&] {
    report_line(host.address());
    while (!std::filesystem::exists(args[0] + "/fetched")) std::this_thread::sleep_for(10ms);
  });
  report_line(std::to_string(growth));
}

void fetch(const std::string& dir) {
  ChildProcess server = ChildProcess::call("image_server", {dir + "/server"});
  const std::string address = server.read_line().value();
  const auto peers =
      std::make_shared<raft::PeerDirectory>(raft::PeerDirectory::Addresses{{1, address}});
  const auto snapshots = must(raft::SnapshotStore::open(dir + "/fetched"));
  raft::GrpcSnapshotFetcher fetcher(peers, std::make_shared<raft::PeerChannels>(), snapshots);
  const raft::SnapshotDescriptor image{.snapshot_id = raft::SnapshotStore::id_for(9, {1, 1})};

  double fetching = 0;
  const uint64_t client =
      peak_growth([&] { fetching = seconds_of([&] { must(fetcher.fetch(image, 1, {})); }); });
  std::ofstream(dir + "/server/fetched");
  const uint64_t serving = std::stoull(server.read_line().value());

  // The same bytes, as durable as the image is.
  const std::string staged = dir + "/fetched/" + image.snapshot_id;
  const auto copying_since = steady_clock::now();
  std::filesystem::copy_file(staged, dir + "/copy");
  must(must(FileSystem::real().open(dir + "/copy", OpenMode::kUpdate))->sync());
  const double copying = seconds_since(copying_since);
  print(fmt::format(
      "fetch        {:>7.0f} MiB/s  {:.2f} of copying the file, goal 0.5; took {} and {} MiB, "
      "must be at most 64{}",
      512 / fetching, copying / fetching, client / kMiB, serving / kMiB,
      std::max(client, serving) > 64 * kMiB ? ": MISSED" : ""));
}

struct OneKey final : raft::InternalRpcKeyring {
  std::optional<raft::KeyringKey> active_key() const override { return raft::KeyringKey{1, {7}}; }
  std::optional<Blake3Key> key_by_id(uint32_t) const override { return Blake3Key{7}; }
};

// Microseconds for each request, once so many have been accepted.
double verify_with(int remembered) {
  constexpr int kRequests = 200;
  raft::InternalRpcAuthenticator authenticator(
      1, std::make_shared<raft::PeerDirectory>(raft::PeerDirectory::Addresses{{1, "a:1"}}),
      std::make_shared<OneKey>());
  std::vector<pb::PackSourceReadReq> requests(remembered + kRequests);
  for (auto& request : requests) must(authenticator.sign(1, request));
  for (int i = 0; i < remembered; ++i) must(authenticator.verify(requests[i]));
  const auto start = steady_clock::now();
  for (int i = 0; i < kRequests; ++i) must(authenticator.verify(requests[remembered + i]));
  return seconds_since(start) * 1e6 / kRequests;
}

void verify() {
  std::vector<double> few, many;
  for (int round = 0; round < kRounds; ++round) {
    few.push_back(verify_with(100));
    many.push_back(verify_with(16'000));
  }
  const double ratio = median(many) / median(few);
  print(fmt::format(
      "verify       {:>7.2f} us  {:.2f} times the cost with 100 nonces, must be at most 3{}",
      median(many), ratio, ratio > 3 ? ": MISSED" : ""));
}

// Measures the state machine without the log, whose sync would hide its cost.
class MetaCommits {
 public:
  explicit MetaCommits(int rows) : rows_(rows) {
    const uint32_t shard = 3;
    for (const auto map : {pb::SlotNamespace::kOwner, pb::SlotNamespace::kContent}) {
      state_.apply(&Cmd::set_assign_slots, {map, meta::distribute_slots({&shard, 1})});
    }
    time_per_commit(rows);
  }

  // In microseconds, of commands that replace stored rows. With the routing that each publishes.
  double time_per_commit(int commands) {
    const auto start = steady_clock::now();
    for (int i = 0; i < commands; ++i) {
      const std::string name = std::to_string(next_++ % rows_);
      state_.apply(&Cmd::set_revoke, {.cid = name, .by = "did:key:admin"});
      state_.apply(&Cmd::set_put_pack_mount, {pb::PackMount{.group_id = name, .pack_cid = name}});
    }
    return seconds_since(start) * 1e6 / (2 * commands);
  }

 private:
  using Cmd = pb::MetaCommand::Cmd;

  const int rows_;
  int next_ = 0;
  meta::TestState state_;
};

void meta_commit() {
  MetaCommits few(100), many(10'000);
  std::vector<double> with_few, with_many;
  for (int round = 0; round < kRounds; ++round) {
    with_few.push_back(few.time_per_commit(500));
    with_many.push_back(many.time_per_commit(500));
  }
  const double ratio = median(with_many) / median(with_few);
  print(
      fmt::format("meta-commit  {:>7.2f} us  {:.2f} times the cost with 100 rows of a kind, must "
                  "be at most 3{}",
                  median(with_many), ratio, ratio > 3 ? ": MISSED" : ""));
}

void compact(const std::string& dir) {
  const raft::TestHost host(1, dir + "/compact", {.voters = {1}});
  const storage::Store& store = host.store(kGroup);
  Random random(1);
  for (uint64_t node = 0; node < 1'000'000;) {
    rivize::Txn txn = store.begin();
    for (const uint64_t end = node + 10'000; node < end; ++node) {
      const auto key = storage::Key::of(kGroup, random.next(), node);
      Bytes record(300, 'r');
      for (size_t at = 0; at < 100; at += 8) store_le(record.data() + at, random.next());
      must(txn.put(store[storage::Cf::kGEdge], key, record));
      must(txn.put(store[storage::Cf::kXLabel], key, {}));
    }
    must(txn.commit());
  }
  INVARIANT(eventually([&] { return host->is_leader(kGroup); }), "a lone voter leads");

  std::atomic<bool> done = false;
  double longest = 0;
  Thread writer("writer", [&] {
    while (!done) {
      const auto start = steady_clock::now();
      must(host->propose(kGroup, raft::text_command(kGroup, Bytes(96, 'c'))));
      longest = std::max(longest, seconds_since(start));
    }
  });
  const auto start = steady_clock::now();
  must(host->get(kGroup)->compact());
  const double taken = seconds_since(start);
  done = true;
  writer.join();
  print(fmt::format(
      "compact      {:>7.2f} s for 1,000,000 nodes; no write waited longer than {:.3f} s, goal 1",
      taken, longest));
}

void run(const std::string& dir) {
  verify();
  meta_commit();
  fetch(dir);
  for (const char* tls : {"off", "auto"}) replicate(dir, tls);
  compact(dir);
}

}  // namespace
}  // namespace kelbrant::bench

int main(int argc, char** argv) {
  kelbrant::detail::run_child_main_if_asked(argc, argv);
  if (argc != 2) {
    fmt::print(stderr, "usage: transport_bench DIR\n");
    return 2;
  }
  const std::string dir = fmt::format("{}/run-{:x}", argv[1], kelbrant::fresh_seed());
  std::filesystem::create_directories(dir);
  kelbrant::bench::run(dir);
  std::filesystem::remove_all(dir);
}
