// vector_bench DIR [VECTORS]
//
// What the vector indexes of a shard do, with vectors of 768 components around 100 centres, in
// 1,000 groups, and 1,000 queries. Each line is a workload and its figure. Rates are per second,
// for the ten best; `-8` uses eight threads, everything else one.

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <numeric>
#include <string>
#include <vector>

#include <unistd.h>

#include "base/testing/test.h"
#include "graph/apply/feed.h"
#include "index/vector/cosine.h"
#include "index/vector/registry.h"
#include "index/vector/vector_index.h"
#include "samples.h"
#include "storage/keys.h"
#include "store/workload.h"
#include "wire/codec.h"
#include "wire/pb/records.h"

namespace kelbrant::bench {
namespace {

using graph::AclFilter;
using index::HnswRegistry;
using index::Team;
using index::VectorHit;
using storage::AclTag;
using storage::Cf;
using storage::Uuid16;
namespace keys = storage::keys;

constexpr uint32_t kShard = 1;
constexpr uint64_t kGroups = 1000;
constexpr size_t kQueries = 1000;
constexpr size_t kBest = 10;

void print(const char* name, double figure) {
  std::printf(figure < 10 ? "%-13s %.4f\n" : "%-13s %.0f\n", name, figure);
  std::fflush(stdout);
}

double resident_bytes() {
  std::ifstream file("/proc/self/statm");
  double total = 0;
  double resident = 0;
  file >> total >> resident;
  return resident * static_cast<double>(::sysconf(_SC_PAGESIZE));
}

Uuid16 uuid_of(uint64_t vector) {
  Uuid16 uuid;
  store_be(&uuid.bytes[8], vector);
  return uuid;
}

AclTag tag_of(uint64_t group) { return AclTag::group_for(std::to_string(group)); }

ByteView bytes_of(const Vector& vector) {
  return {reinterpret_cast<const char*>(vector.data()), vector.size() * sizeof(float)};
}

void fill(const storage::Store& store, const std::vector<Vector>& vectors) {
  constexpr size_t kRows = 1000;
  for (size_t i = 0; i < vectors.size();) {
    rivize::Txn txn = store.begin();
    for (const size_t end = std::min(i + kRows, vectors.size()); i < end; ++i) {
      const Uuid16 uuid = uuid_of(i);
      const pb::NodeRecord node{.uuid = uuid.to_bytes(),
                                .name = "node " + std::to_string(i),
                                .group_id = std::to_string(i % kGroups),
                                .acl_tag = tag_of(i % kGroups).to_bytes()};
      must(txn.put(store[Cf::kGNode], keys::node_key(kShard, uuid), wire::encode(node)));
      must(txn.put(store[Cf::kVVec], keys::vec_key(kShard, 0, uuid), bytes_of(vectors[i])));
    }
    must(txn.commit());
  }
}

// The best of the vectors whose numbers are `first` and so many steps beyond.
std::vector<VectorHit> exact(const std::vector<Vector>& vectors, const Vector& query,
                             std::span<const uint64_t> groups) {
  const index::CosineQuery cosine(query);
  std::vector<VectorHit> hits;
  for (const uint64_t group : groups) {
    for (uint64_t i = group; i < vectors.size(); i += kGroups) {
      hits.push_back({uuid_of(i), cosine.similarity_to(vectors[i].data())});
    }
  }
  const auto end = hits.begin() + std::min(kBest, hits.size());
  std::ranges::partial_sort(hits, end, [](const VectorHit& a, const VectorHit& b) {
    return a.similarity != b.similarity ? a.similarity > b.similarity : a.uuid < b.uuid;
  });
  hits.erase(end, hits.end());
  return hits;
}

class Searches {
 public:
  Searches(HnswRegistry& indexes, const std::vector<Vector>& vectors,
           const std::vector<Vector>& queries)
      : indexes_(indexes), vectors_(vectors), queries_(queries) {}

  // `groups(j)` are those in which query j looks; all of them if there is no filter.
  template <typename Groups>
  void measure(const std::string& name, bool is_filtered, Groups groups, bool with_eight) {
    std::vector<AclFilter> filters(queries_.size());
    for (size_t j = 0; j < queries_.size() && is_filtered; ++j) {
      AclFilter::Tags tags;
      for (const uint64_t group : groups(j)) tags.push_back(tag_of(group));
      filters[j].scope = std::move(tags);
    }
    std::vector<std::vector<VectorHit>> found(queries_.size());
    const auto search_all = [&](Team& team) {
      team.each(queries_.size(), [&](size_t j, size_t) {
        found[j] =
            must(indexes_.search_filtered(0, {.vector = queries_[j], .k = kBest}, filters[j]));
      });
    };
    const auto rate = [&](size_t threads) {
      Team team(threads);
      search_all(team);
      return best_of(
                 3, [&] { return per_second(queries_.size(), [&] { search_all(team); }); },
                 [] { return 0; })
          .first;
    };
    print((name + (with_eight ? "-1" : "")).c_str(), rate(1));
    if (with_eight) print((name + "-8").c_str(), rate(8));

    std::vector<size_t> hits(queries_.size());
    size_t sought = 0;
    Team team(8);
    team.each(queries_.size(), [&](size_t j, size_t) {
      for (const VectorHit& best : exact(vectors_, queries_[j], groups(j))) {
        hits[j] += std::ranges::count(found[j], best.uuid, &VectorHit::uuid);
      }
    });
    for (size_t j = 0; j < queries_.size(); ++j) {
      sought += std::min<size_t>(kBest, groups(j).size() * (vectors_.size() / kGroups));
    }
    const double share = static_cast<double>(std::accumulate(hits.begin(), hits.end(), size_t{0})) /
                         static_cast<double>(sought);
    print((with_eight ? "recall" : name + "-recall").c_str(), share);
  }

 private:
  HnswRegistry& indexes_;
  const std::vector<Vector>& vectors_;
  const std::vector<Vector>& queries_;
};

void run(const std::string& dir, size_t count) {
  VectorSource source;
  std::vector<Vector> vectors(count);
  std::vector<Vector> queries(kQueries);
  for (Vector& vector : vectors) vector = source.next();
  for (Vector& vector : queries) vector = source.next();

  {
    const double before = resident_bytes();
    index::VectorIndex index;
    Team alone(1);
    print("build-1", per_second(count, [&] {
            for (size_t i = 0; i < count; ++i) {
              const index::Hnsw::Element element{uuid_of(i), bytes_of(vectors[i]),
                                                 tag_of(i % kGroups)};
              index.insert({&element, 1}, alone);
            }
          }));
    // The memory of the index in units of the raw vectors.
    print("memory",
          (resident_bytes() - before) / static_cast<double>(count * kDimension * sizeof(float)));
  }

  std::filesystem::remove_all(dir);
  std::filesystem::create_directories(dir);
  {
    const auto store = open_store(dir);
    fill(*store, vectors);
    must(store->settle());
    const index::VectorRows rows{*store, kShard, 0};
    {
      Team team(8);
      rivize::Txn txn = store->begin();
      print("build-8",
            per_second(count, [&] { must(index::bulk_build_from_vvec(txn, rows, team)); }));
    }
    graph::Feed feed;
    {
      HnswRegistry indexes(store, kShard, feed);
      indexes.enable_persistence({.dirty_floor = 1});
      must(indexes.maintain());
    }
    HnswRegistry indexes(store, kShard, feed);
    print("load", per_second(count, [&] { must(indexes.maintain()); }));

    std::vector<uint64_t> all(kGroups);
    std::iota(all.begin(), all.end(), 0);
    Searches searches(indexes, vectors, queries);
    searches.measure(
        "search", false, [&](size_t) -> std::span<const uint64_t> { return all; }, true);
    searches.measure(
        "tenant", true,
        [&](size_t j) { return std::span<const uint64_t>(all).subspan(j % kGroups, 1); }, false);
    searches.measure(
        "tenth", true, [&](size_t) { return std::span<const uint64_t>(all).first(kGroups / 10); },
        false);

    // What a search saves.
    for (const size_t threads : {1, 8}) {
      constexpr size_t kScans = 40;
      Team team(threads);
      print(threads == 1 ? "exact-scan-1" : "exact-scan-8", per_second(kScans, [&] {
              team.each(kScans, [&](size_t j, size_t) { exact(vectors, queries[j], all); });
            }));
    }
  }
  std::filesystem::remove_all(dir);
}

}  // namespace
}  // namespace kelbrant::bench

int main(int argc, char** argv) {
  if (argc < 2) {
    std::fprintf(stderr, "usage: vector_bench DIR [VECTORS]\n");
    return 2;
  }
  kelbrant::bench::run(argv[1], argc > 2 ? std::stoul(argv[2]) : 100'000);
}
