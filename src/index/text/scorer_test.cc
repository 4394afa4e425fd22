#include "index/text/scorer.h"

#include <atomic>
#include <cmath>
#include <optional>
#include <thread>

#include <fmt/core.h>

#include "base/random.h"
#include "graph/apply/testing/apply_fixture.h"
#include "graph/apply/testing/random_batches.h"
#include "index/text/testing/plain_scorer.h"
#include "storage/pvalue.h"
#include "storage/testing/shard_image.h"

namespace kelbrant::index {
namespace {

using graph::AclFilter;
using storage::AclTag;
using storage::Cf;
using storage::numbered_uuid;
using testing::ElementsAre;
using testing::IsEmpty;

constexpr uint8_t kEpisodes = graph::fields::kEpisodeContent;

AclFilter in_groups(std::initializer_list<std::string_view> groups) {
  AclFilter::Tags tags;
  for (const std::string_view group : groups) tags.push_back(AclTag::group_for(group));
  return {tags};
}
const AclFilter kEverything{AclFilter::Unrestricted{}};

Query parsed(std::string_view text) { return must(Query::parse(text)); }

class TextSearchTest : public graph::ApplyTest {
 protected:
  static pb::Effect episode(uint64_t number, std::string_view content,
                            std::string_view group = "g") {
    pb::NodeRecord record{.uuid = numbered_uuid(number).to_bytes(),
                          .labels = {graph::labels::kEpisodic},
                          .group_id = std::string(group),
                          .acl_tag = AclTag::group_for(group).to_bytes()};
    record.attributes.emplace("content", storage::to_pvalue(storage::Value(std::string(content))));
    return pb::Effect::put_node(std::move(record));
  }
  void put(uint64_t number, std::string_view content, std::string_view group = "g") {
    must(apply({episode(number, content, group)}));
  }

  std::vector<TextHit> find(std::string_view text, const AclFilter& filter = kEverything,
                            uint64_t limit = 100) const {
    const Query query = parsed(text);
    return must(
        search(*index, {.field = kEpisodes, .query = query, .filter = filter, .limit = limit}));
  }
  // The numbers of the episodes.
  std::vector<int> found(std::string_view text, const AclFilter& filter = kEverything,
                         uint64_t limit = 100) const {
    std::vector<int> numbers;
    for (const TextHit& hit : find(text, filter, limit)) numbers.push_back(hit.element.bytes[15]);
    return numbers;
  }

  std::shared_ptr<TextIndex> index =
      TextIndex::follow(log.machine().feed(), *store, kShard, 1 << 20);
};

TEST_F(TextSearchTest, ScoresByBm25) {
  put(1, "river bank river stone");
  put(2, "apple tree green leaf");
  put(3, "red apple pie crust");
  const std::vector<TextHit> hits = find("rivers");
  ASSERT_EQ(hits.size(), 1U);
  EXPECT_NEAR(hits[0].score, 1.34864, 0.000005);
  EXPECT_EQ(find("river river"), hits);
  EXPECT_EQ(find("river river leaf")[0], hits[0]);

  EXPECT_THAT(found("red OR green AND apple"), ElementsAre(2, 3));
  EXPECT_THAT(found("green AND apple OR river"), ElementsAre(2, 1));
  EXPECT_THAT(found("apple-pie"), ElementsAre(3));
  EXPECT_THAT(found("nowhere"), IsEmpty());
  EXPECT_THAT(found("community_name:apple"), IsEmpty());
  EXPECT_THAT(found("apple", kEverything, 0), IsEmpty());
}

TEST_F(TextSearchTest, TheFirstHitsDoNotDependOnTheLimit) {
  for (uint64_t number = 0; number < 40; ++number) {
    put((number * 7) % 40, number % 4 == 0 ? "plum plum" : "plum pear");
  }
  for (const std::string_view text : {"plum", "plum pear", "plum AND pear", "pear plum fig"}) {
    const std::vector<TextHit> all = find(text);
    for (uint64_t limit = 1; limit <= 41; ++limit) {
      const std::vector<TextHit> hits = find(text, kEverything, limit);
      ASSERT_EQ(hits.size(), std::min<size_t>(limit, all.size()));
      ASSERT_TRUE(std::equal(hits.begin(), hits.end(), all.begin())) << text << ", " << limit;
    }
    EXPECT_EQ(find(text, kEverything, std::numeric_limits<int64_t>::max()), all);
  }
}

TEST_F(TextSearchTest, ATenantSeesOnlyItsOwn) {
  put(1, "red apple", "g1");
  put(2, "green apple", "g1");
  const std::vector<TextHit> before = find("red apple", in_groups({"g1"}));
  for (uint64_t number = 10; number < 30; ++number) put(number, "red apple", "g2");
  EXPECT_EQ(find("red apple", in_groups({"g1"})), before);
  EXPECT_THAT(found("apple", in_groups({"g1"})), ElementsAre(1, 2));
  EXPECT_THAT(found("apple", in_groups({})), IsEmpty());
  EXPECT_THAT(found("apple", in_groups({"g3"})), IsEmpty());

  // Now with the second one changed as well.
  put(1, "red apple", "g2");
  must(apply({episode(2, "blue apple", "g2")}));
  EXPECT_THAT(found("apple", in_groups({"g1"})), IsEmpty());
  EXPECT_THAT(found("blue", in_groups({"g2"})), ElementsAre(2));
  EXPECT_EQ(found("red", in_groups({"g2", "g1", "g2"})).size(), 21U);
}

TEST_F(TextSearchTest, AnAdmissionTestIsAskedOnlyOfHits) {
  for (uint64_t number = 0; number < 200; ++number) put(number, "plum pear");
  const Query query = parsed("plum pear");
  int asked = 0;
  const auto admits = [&](const TextHit& hit) -> Result<bool> {
    ++asked;
    return hit.element.bytes[15] >= 100;
  };
  const auto hits = must(search(*index, {.field = kEpisodes,
                                         .query = query,
                                         .filter = kEverything,
                                         .limit = 3,
                                         .admission = admits}));
  ASSERT_EQ(hits.size(), 3U);
  EXPECT_EQ(hits[0].element, numbered_uuid(100));
  EXPECT_LE(asked, 200);

  const auto fails = [](const TextHit&) -> Result<bool> { return fail(graph::malformed("row")); };
  EXPECT_EQ(error_text(search(*index, {.field = kEpisodes,
                                       .query = query,
                                       .filter = kEverything,
                                       .limit = 3,
                                       .admission = fails})),
            "malformed data: row");
}

TEST_F(TextSearchTest, SeveralShardsShareTheirStatistics) {
  put(1, "red apple", "g1");
  put(2, "apple apple apple", "g2");
  const std::string terms[] = {"appl", "red", "none"};
  const auto own = must(filtered_corpus_contribution(*index, kEpisodes, terms, in_groups({"g1"})));
  EXPECT_EQ(own.corpus, (Corpus{.doc_count = 1, .total_len = 2}));
  EXPECT_EQ(own.dfs, (decltype(own.dfs){{"appl", 1}, {"red", 1}, {"none", 0}}));
  const auto weight = [&](const AclFilter& episodes) {
    return must(term_idf(*index, kEpisodes, "red", episodes));
  };
  EXPECT_FLOAT_EQ(weight({AclFilter::Unrestricted{}}), std::log(1.5F / 1.5F + 1));
  EXPECT_FLOAT_EQ(weight(in_groups({"g1"})), std::log(0.5F / 1.5F + 1));

  const Query query = parsed("red apple");
  const Bm25GlobalStats global{.dfs = own.dfs, .doc_count = 10, .avgdl = 2};
  const auto hits = must(search(*index, {.field = kEpisodes,
                                         .query = query,
                                         .filter = in_groups({"g1"}),
                                         .limit = 5,
                                         .global = &global}));
  ASSERT_EQ(hits.size(), 1U);
  EXPECT_FLOAT_EQ(hits[0].score, 2 * std::log(9.5F / 1.5F + 1));
}

TEST_F(TextSearchTest, EndsWithItsCaller) {
  put(1, "red apple");
  std::stop_source caller;
  const auto search_for = [&](std::string_view text) {
    const Query query = parsed(text);
    return search(*index, {.field = kEpisodes,
                           .query = query,
                           .filter = kEverything,
                           .limit = 5,
                           .stop = caller.get_token()});
  };
  EXPECT_EQ(must(search_for("apple")).size(), 1U);
  caller.request_stop();
  for (const std::string_view text : {"apple", "red AND apple", "red-apple"}) {
    EXPECT_FALSE(search_for(text)) << text;
  }
}

// --- Against the plain scorer ---

std::string random_query(Random& random, std::span<const std::string_view> words) {
  std::string text;
  for (auto count = random.between(1, 6); count > 0; --count) {
    text += words[random.below(words.size())];
    text += random.one_in(12) ? "-" : random.one_in(5) ? " AND " : " ";
  }
  return text;
}

AclFilter random_filter(Random& random) {
  switch (random.below(4)) {
    case 0:
      return kEverything;
    case 1:
      return {AclFilter::NonPack{}};
    case 2:
      return in_groups({"a"});
    default:
      return {AclFilter::Tags{AclTag::group_for("b"), AclTag{AclTag::Kind::kPackScope, 9},
                              AclTag::group_for("")}};
  }
}

class RandomSearchTest : public TextSearchTest {
 protected:
  void expect_same_hits(Random& random, std::span<const std::string_view> words) {
    const std::string text = random_query(random, words);
    const auto query = Query::parse(text);
    if (!query) return;
    const AclFilter filter = random_filter(random);
    const auto field = static_cast<uint8_t>(random.below(5));
    const uint64_t limit = random.one_in(3) ? 1000 : random.between(1, 12);
    std::vector<TextHit> expected = plain_search(*store, kShard, field, *query, filter);
    if (expected.size() > limit) expected.resize(limit);
    const auto hits =
        must(search(*index, {.field = field, .query = *query, .filter = filter, .limit = limit}));
    ASSERT_EQ(hits, expected) << text << " in field " << int{field} << " as filter "
                              << filter.scope.index();
  }
};

TEST_F(RandomSearchTest, FindsTheSameWhateverHappensToTheShard) {
  static constexpr std::string_view kWords[] = {"Ada",
                                                "lovelace",
                                                "engine",
                                                "numbers",
                                                "numbers",
                                                "wrote",
                                                "program",
                                                "knows",
                                                "the",
                                                "absent",
                                                "edge_name_and_fact:engine",
                                                "name:Ada",
                                                "she",
                                                "community_name:Ada"};
  const uint64_t seed = test_seed();
  Random random(seed);
  std::optional<graph::AppliedShard> machine(std::in_place, *store, kShard);
  const auto follow = [&] {
    index = TextIndex::follow(machine->machine().feed(), *store, kShard, random.below(20'000));
  };
  follow();
  for (uint64_t number = 0; number < 1500; ++number) {
    if (random.one_in(100)) {
      index.reset();
      store.reopen();
      machine.emplace(*store, kShard);
      follow();
    } else if (random.one_in(50)) {
      const Bytes image = must(storage::export_shard(*store, kShard));
      for (int i = 0; i < 5; ++i) {
        (void)machine->apply(graph::random_batch(seed, number + 10'000 + i, kShard));
      }
      must(storage::import_shard(*store, kShard, image));
      machine->machine().feed().tell_replaced();
    }
    (void)machine->apply(graph::random_batch(seed, number, kShard));
    for (int i = 0; i < 3; ++i) expect_same_hits(random, kWords);
    if (HasFatalFailure()) FAIL() << "after batch " << number;
  }
}

// After a snapshot or a very large commit, the rows are read anew while others write.
TEST_F(RandomSearchTest, FollowsWhatIsCommittedWhileItReads) {
  static constexpr std::string_view kWords[] = {"plum", "pear", "fig", "cherry"};
  Random random(test_seed());
  std::vector<pb::Effect> many;
  for (uint64_t number = 100; number < 2000; ++number) {
    many.push_back(episode(number, "plum", random.one_in(2) ? "a" : "b"));
  }
  must(apply(std::move(many)));
  const Bytes image = must(storage::export_shard(*store, kShard));
  const auto random_change = [&] {
    const uint64_t number = random.below(8);
    const std::string text = fmt::format("{} {}", kWords[random.below(4)], kWords[random.below(4)]);
    const std::string_view group = random.one_in(2) ? "a" : "b";
    if (random.one_in(4)) {
      return pb::Effect::delete_node({.uuid = numbered_uuid(number).to_bytes()});
    }
    return random.one_in(3) ? put_entity(numbered_uuid(number), text, group)
                            : episode(number, text, group);
  };

  std::atomic<uint64_t> searches = 0;
  const std::jthread reader([&](const std::stop_token& stop) {
    const Query query = parsed("plum pear fig");
    while (!stop.stop_requested()) {
      // Refused while a snapshot replaces the rows.
      (void)search(*index, {.field = kEpisodes, .query = query, .filter = kEverything, .limit = 9});
      ++searches;
    }
  });
  for (int round = 0; round < 25; ++round) {
    if (random.one_in(4)) must(storage::import_shard(*store, kShard, image));
    log.machine().feed().tell_replaced();
    for (const uint64_t enough = searches + 3; searches < enough;) must(apply({random_change()}));
    for (int i = 0; i < 3; ++i) expect_same_hits(random, kWords);
    if (HasFatalFailure()) FAIL() << "in round " << round;
  }
}

TEST_F(RandomSearchTest, PassesOverOnlyWhatIsNoHit) {
  Random random(test_seed());
  std::vector<std::string> words;
  for (int i = 0; i < 300; ++i) words.push_back(fmt::format("w{}", i));
  const std::vector<std::string_view> views(words.begin(), words.end());
  const auto word = [&]() -> std::string_view {
    return words[random.below(random.below(random.below(300) + 1) + 1)];
  };
  for (int round = 0; round < 40; ++round) {
    std::vector<pb::Effect> effects;
    for (int i = 0; i < 200; ++i) {
      std::string text;
      for (auto count = random.between(1, 40); count > 0; --count)
        text += fmt::format("{} ", word());
      effects.push_back(episode(random.below(4000), text, random.one_in(3) ? "a" : "b"));
    }
    must(apply(std::move(effects)));
    for (int i = 0; i < 4; ++i) {
      const std::string_view likely[] = {words[0], words[1], word(), word(), word(), word()};
      expect_same_hits(random, likely);
      if (HasFatalFailure()) return;
    }
  }
}

TEST_F(TextSearchTest, SearchesGoOnBesideWrites) {
  constexpr uint64_t kDocuments = 1500;
  std::atomic<uint64_t> written = 0;
  std::vector<std::jthread> readers;
  for (int reader = 0; reader < 3; ++reader) {
    readers.emplace_back([&, reader] {
      const AclFilter own = in_groups({reader % 2 == 0 ? "a" : "b"});
      while (true) {
        // What was answered before is found, and nothing of others.
        const uint64_t before = written;
        const std::vector<TextHit> hits = find("plum pear", own, kDocuments);
        EXPECT_GE(hits.size(), before / 2);
        for (const TextHit& hit : hits) EXPECT_EQ(hit.element.bytes[15] % 2, reader % 2);
        if (before == kDocuments) return;
      }
    });
  }
  for (uint64_t number = 0; number < kDocuments; ++number) {
    put(number, "plum pear w" + std::to_string(number % 7), number % 2 == 0 ? "a" : "b");
    if (number == kDocuments / 2) log.machine().feed().tell_replaced();
    written = number + 1;
  }
}

}  // namespace
}  // namespace kelbrant::index
