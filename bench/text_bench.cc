// text_bench DIR
//
// Full-text search in one shard that many tenants share, stored under DIR. Prints a line for each
// workload: its name, then its figure. Rates are searches a second for the ten best hits, with the
// parsing of the text and the making of the filter.
//
// A tenant's search must not cost more with more tenants, nor with writes between searches. If it
// does, or if the hits are not the expected ones, the program ends with status 1.

#include <cstdio>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include <fmt/core.h>
#include <malloc.h>

#include "graph/apply/batch.h"
#include "graph/builtins/names.h"
#include "index/text/scorer.h"
#include "samples.h"
#include "storage/pvalue.h"
#include "store/workload.h"

namespace kelbrant::bench {
namespace {

using graph::AclFilter;
using graph::AppliedMarker;
using storage::AclTag;
using storage::Uuid16;

constexpr uint32_t kShard = 1;
constexpr uint64_t kQueries = 10'000;

std::string group(uint64_t number) { return fmt::format("group-{}", number); }

struct Corpus {
  std::vector<std::string> documents;
  std::vector<std::string> queries;
  std::vector<std::string> later;  // documents that come between the queries
};

Corpus draw_corpus() {
  Random random(2);
  Corpus corpus;
  for (int i = 0; i < 200'000; ++i) corpus.documents.push_back(document(random));
  for (uint64_t i = 0; i < kQueries; ++i) corpus.queries.push_back(query(random));
  for (uint64_t i = 0; i < kQueries; ++i) corpus.later.push_back(document(random));
  return corpus;
}

class Shard {
 public:
  Shard(const std::string& dir, uint64_t groups) : store_(open_store(dir)), groups_(groups) {}

  void add(std::span<const std::string> documents) {
    pb::EffectsBatch batch{.shard_id = kShard};
    for (const std::string& document : documents) {
      const std::string group_id = group(count_ % groups_);
      pb::NodeRecord node{.uuid = storage::group_digest(std::to_string(count_++)).to_bytes(),
                          .labels = {graph::labels::kEpisodic},
                          .group_id = group_id,
                          .acl_tag = AclTag::group_for(group_id).to_bytes()};
      node.attributes.emplace("content", storage::to_pvalue(storage::Value(document)));
      batch.effects.push_back(pb::Effect::put_node(std::move(node)));
    }
    must(machine_.apply_committed(*store_, kShard, AppliedMarker::of_entry(++index_, 1), batch));
  }

  std::shared_ptr<index::TextIndex> follow() {
    return index::TextIndex::follow(machine_.feed(), *store_, kShard, store_->memory_share() / 16);
  }

  size_t search(index::TextIndex& index, std::string_view text, const AclFilter& filter) const {
    const auto query = must(index::Query::parse(text));
    return must(index::search(index, {.field = graph::fields::kEpisodeContent,
                                      .query = query,
                                      .filter = filter,
                                      .limit = 10}))
        .size();
  }
  // Query `number` in its group.
  size_t search_scoped(index::TextIndex& index, const Corpus& corpus, uint64_t number) const {
    return search(index, corpus.queries[number],
                  {AclFilter::Tags{AclTag::group_for(group(number % groups_))}});
  }

 private:
  const std::shared_ptr<storage::Store> store_;
  const uint64_t groups_;
  graph::StateMachine machine_;
  uint64_t count_ = 0;
  uint64_t index_ = 0;
};

size_t heap_bytes() {
  const struct mallinfo2 info = mallinfo2();
  return info.uordblks + info.hblkhd;
}

void print(std::string_view name, double figure) {
  fmt::print("{:<12} {:.0f}\n", name, figure);
  std::fflush(stdout);
}

template <typename Search>
double rate(int threads, Search search) {
  return per_second(kQueries * threads, [&] {
    std::vector<std::jthread> searchers;
    for (int thread = 1; thread < threads; ++thread) {
      searchers.emplace_back([&, thread] {
        for (uint64_t i = 0; i < kQueries; ++i) search((i + thread * 1000) % kQueries);
      });
    }
    for (uint64_t i = 0; i < kQueries; ++i) search(i);
  });
}

void fill(Shard& shard, std::span<const std::string> documents) {
  constexpr size_t kBatch = 500;
  for (; !documents.empty(); documents = documents.subspan(kBatch)) {
    shard.add(documents.first(kBatch));
  }
}

int run(const std::string& dir) {
  const Corpus corpus = draw_corpus();
  Shard small(dir + "/small", 10);
  fill(small, std::span(corpus.documents).first(2000));
  const auto small_index = small.follow();
  Shard shard(dir + "/shard", 1000);
  fill(shard, corpus.documents);

  const auto index = shard.follow();
  must(index->load());
  index->on_replaced();  // now only what the index holds makes a difference
  const size_t heap_before = heap_bytes();
  must(index->load());
  const double resident = static_cast<double>(heap_bytes() - heap_before) / 200'000;

  const auto scoped = [&](uint64_t i) { return shard.search_scoped(*index, corpus, i); };
  const auto scoped_in_small = [&](uint64_t i) {
    return small.search_scoped(*small_index, corpus, i);
  };
  size_t hits = 0;
  for (uint64_t i = 0; i < 1000; ++i) hits += scoped(i);
  print("hits", static_cast<double>(hits));

  rate(1, scoped);  // to fill the cache
  rate(1, scoped_in_small);
  const double scoped_rate = rate(1, scoped);
  const double small_rate = rate(1, scoped_in_small);
  print("scoped-1", scoped_rate);
  print("scoped-8", rate(8, scoped));
  print("scoped-small", small_rate);

  std::chrono::duration<double> busy{};
  for (uint64_t i = 0; i < kQueries; ++i) {
    shard.add({&corpus.later[i], 1});
    const auto start = std::chrono::steady_clock::now();
    scoped(i);
    busy += std::chrono::steady_clock::now() - start;
  }
  const double busy_rate = kQueries / busy.count();
  print("scoped-busy", busy_rate);

  const AclFilter everything{AclFilter::NonPack{}};
  print("all-1",
        rate(1, [&](uint64_t i) { return shard.search(*index, corpus.queries[i], everything); }));
  print("resident", resident);

  constexpr uint64_t kExpectedHits = 9184;
  return hits == kExpectedHits && scoped_rate * 10 >= small_rate && busy_rate * 10 >= scoped_rate &&
                 resident <= 400
             ? 0
             : 1;
}

}  // namespace
}  // namespace kelbrant::bench

int main(int argc, char** argv) {
  if (argc != 2) {
    std::fputs("usage: text_bench DIR\n", stderr);
    return 2;
  }
  return kelbrant::bench::run(argv[1]);
}
