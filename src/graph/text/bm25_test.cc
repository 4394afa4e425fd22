#include "graph/text/bm25.h"

#include <map>

#include "base/random.h"
#include "graph/builtins/names.h"
#include "graph/text/tokenizer.h"
#include "storage/keys.h"
#include "storage/testing/test_store.h"
#include "storage/values.h"

namespace kelbrant::graph {
namespace {

using storage::Cf;
using storage::numbered_uuid;
using storage::TestStore;
using storage::Uuid16;
namespace keys = storage::keys;
namespace values = storage::values;

constexpr uint32_t kShard = 1;

pb::NodeRecord entity(std::string name) {
  return {.labels = {labels::kEntity}, .name = std::move(name)};
}

Result<> index_new_entity(const TestStore& store, const Uuid16& uuid, std::string name = "x") {
  const pb::NodeRecord node = entity(std::move(name));
  rivize::Txn txn = store->begin();
  TRY(maintain_postings({txn, *store, kShard}, uuid, {}, &node));
  return txn.commit();
}

// Writes and deletes random elements as the state machine does, and remembers what is left.
class RandomShard {
 public:
  static constexpr uint64_t kElements = 400;

  struct Element {
    std::variant<pb::NodeRecord, pb::EdgeRecord> record;

    ElementRef ref() const {
      return std::visit([](const auto& held) { return ElementRef(&held); }, record);
    }
  };

  void step() {
    const uint64_t number = random_.below(kElements);
    const Uuid16 uuid = numbered_uuid(number);
    // A third of the numbers are edges, and those from 100 to 199 are never indexed.
    const bool is_edge = number % 3 == 0;
    rivize::ColumnFamily& family = (*store)[is_edge ? Cf::kGEdge : Cf::kGNode];
    const auto earlier = elements.extract(uuid);

    rivize::Txn txn = store->begin();
    ElementRef after;
    if (random_.one_in(4)) {
      must(txn.remove(family, keys::uuid_key(kShard, uuid)));
    } else {
      const Element& element = elements[uuid] = make_element(is_edge, number / 100 != 1);
      after = element.ref();
      const Bytes row = std::visit([](const auto& r) { return wire::encode(r); }, element.record);
      must(txn.put(family, keys::uuid_key(kShard, uuid), row));
      if (fields::extract(after)) docids.try_emplace(uuid, docids.size());
    }
    const ElementRef before = earlier ? earlier.mapped().ref() : ElementRef();
    must(maintain_postings({txn, *store, kShard}, uuid, before, after));
    must(txn.commit());
  }

  TestStore store;
  std::map<Uuid16, Element> elements;
  std::map<Uuid16, uint32_t> docids;

 private:
  Element make_element(bool is_edge, bool may_be_indexed) {
    std::string text;
    for (uint64_t n = random_.below(5); n > 0; --n)
      text += " w" + std::to_string(random_.below(30));
    const uint32_t id = may_be_indexed ? random_.between(1, 6) : 300;
    if (is_edge) return {pb::EdgeRecord{.etype = id, .fact = text}};
    return {pb::NodeRecord{.labels = {id}, .name = text}};
  }

  Random random_{test_seed()};
};

TEST(Bm25, RowsEqualAFreshIndexAfterRandomChanges) {
  RandomShard shard;
  for (int i = 0; i < 3000; ++i) shard.step();

  storage::ShardRows expected;
  std::map<Bytes, uint64_t> frequencies;
  std::map<uint8_t, values::Corpus> corpora;
  for (const auto& [uuid, element] : shard.elements) {
    const auto document = fields::extract(element.ref());
    if (!document) continue;
    uint64_t length = 0;
    for (const auto& [term, count] : term_freqs(document->text)) {
      expected[{Cf::kTPost, Bytes(keys::post_key(kShard, document->field, term, uuid))}] =
          values::encode_varint(count);
      ++frequencies[Bytes(keys::stat_df_key(kShard, document->field, term))];
      length += count;
    }
    expected[{Cf::kTStat, Bytes(keys::stat_doclen_key(kShard, document->field, uuid))}] =
        values::encode_varint(length);
    ++corpora[document->field].doc_count;
    corpora[document->field].total_len += length;
  }
  for (const auto& [key, count] : frequencies) {
    expected[{Cf::kTStat, key}] = values::encode_varint(count);
  }
  for (const auto& [field, corpus] : corpora) {
    expected[{Cf::kTStat, Bytes(keys::stat_corpus_key(kShard, field))}] =
        values::encode_corpus(corpus);
  }

  storage::ShardRows rows = storage::shard_rows(*shard.store, kShard);
  std::erase_if(rows, [](const auto& row) {
    return row.first.first != Cf::kTPost && row.first.first != Cf::kTStat;
  });
  EXPECT_EQ(rows, expected);
  for (const auto& [uuid, docid] : shard.docids) {
    EXPECT_EQ(shard.store.get(Cf::kDDocid, keys::docid_key(kShard, uuid)),
              storage::Key::of(docid).view());
    EXPECT_EQ(shard.store.get(Cf::kDDocid, keys::docid_reverse_key(kShard, docid)), uuid.view());
  }
}

TEST(Bm25, TheLastDocidIsHandedOutAndThenNoMore) {
  const TestStore store;
  store.put(Cf::kSMeta, keys::meta_key(kShard, storage::MetaTag::kNextDocid),
            hex_bytes("ffffffff 00000000"));
  ASSERT_OK(index_new_entity(store, numbered_uuid(1)));
  EXPECT_EQ(store.get(Cf::kDDocid, keys::docid_key(kShard, numbered_uuid(1))),
            hex_bytes("ffffffff"));
  EXPECT_EQ(error_text(index_new_entity(store, numbered_uuid(2))),
            "invalid effects batch: docid space exhausted (u32)");
}

TEST(Bm25, OnlyRowsThatDifferAreWritten) {
  const struct {
    std::string before, after;
    size_t postings, stats;
  } cases[] = {
      {"x y", "Y, the X", 0, 0},
      {"x y", "x y y", 1, 2},
      {"x y", "y z", 2, 2},
  };
  for (const auto& [before, after, postings, stats] : cases) {
    const TestStore store;
    ASSERT_OK(index_new_entity(store, numbered_uuid(1), before));
    const pb::NodeRecord old_node = entity(before), new_node = entity(after);
    rivize::Txn txn = store->begin();
    ASSERT_OK(maintain_postings({txn, *store, kShard}, numbered_uuid(1), &old_node, &new_node));
    const auto writes = [&](Cf family) {
      size_t count = 0;
      txn.for_each_write((*store)[family], [&](ByteView, std::optional<ByteView>) { ++count; });
      return count;
    };
    EXPECT_EQ(writes(Cf::kTPost), postings) << after;
    EXPECT_EQ(writes(Cf::kTStat), stats) << after;
  }
}

TEST(Bm25, DamagedRowsAreReported) {
  const uint8_t field = fields::kNodeNameAndSummary;
  const std::tuple<Cf, storage::Key, std::string> cases[] = {
      {Cf::kTStat, keys::stat_df_key(kShard, field, "x"), "t_stat varint"},
      {Cf::kTStat, keys::stat_corpus_key(kShard, field), "t_stat corpus"},
      {Cf::kSMeta, keys::meta_key(kShard, storage::MetaTag::kNextDocid),
       "docid counter is not 8 bytes"},
  };
  const TestStore store;
  const Uuid16 uuid = numbered_uuid(1);
  for (const auto& [family, key, text] : cases) {
    store.put(family, key, "\x80");
    EXPECT_EQ(error_text(index_new_entity(store, uuid)), "malformed data: " + text);
    store.remove(family, key);
  }
}

}  // namespace
}  // namespace kelbrant::graph
