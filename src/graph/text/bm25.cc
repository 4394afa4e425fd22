#include "graph/text/bm25.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "graph/text/postings.h"
#include "graph/types.h"
#include "storage/values.h"

namespace kelbrant::graph {
namespace {

namespace values = storage::values;

// Counts stop at 0.
uint64_t bumped(uint64_t count, int64_t delta) {
  return delta >= 0 ? count + delta : count - std::min(count, -static_cast<uint64_t>(delta));
}

// Writes into a transaction. After its first failure it does nothing more.
class VeskPostingSink final : public PostingSink {
 public:
  VeskPostingSink(rivize::Txn& txn, const Store& store, uint32_t shard)
      : txn_(txn), postings_(store[Cf::kTPost]), stats_(store[Cf::kTStat]), shard_(shard) {}

  const Result<>& status() const { return status_; }

  void put_post(uint8_t field, std::string_view term, const Uuid16& element,
                uint32_t frequency) override {
    if (!status_) return;
    status_ = txn_.put(postings_, keys::post_key(shard_, field, term, element),
                       values::encode_varint(frequency));
  }

  void del_post(uint8_t field, std::string_view term, const Uuid16& element) override {
    if (status_) status_ = txn_.remove(postings_, keys::post_key(shard_, field, term, element));
  }

  void set_doclen(uint8_t field, const Uuid16& element, uint32_t length) override {
    if (!status_) return;
    status_ = txn_.put(stats_, keys::stat_doclen_key(shard_, field, element),
                       values::encode_varint(length));
  }

  void del_doclen(uint8_t field, const Uuid16& element) override {
    if (status_) status_ = txn_.remove(stats_, keys::stat_doclen_key(shard_, field, element));
  }

  void bump_df(uint8_t field, std::string_view term, int64_t delta) override {
    if (status_) status_ = bump_df_row(keys::stat_df_key(shard_, field, term), delta);
  }

  void bump_corpus(uint8_t field, int64_t doc_delta, int64_t len_delta) override {
    if (!status_) return;
    status_ = bump_corpus_row(keys::stat_corpus_key(shard_, field), doc_delta, len_delta);
  }

 private:
  Result<> bump_df_row(const Key& key, int64_t delta) {
    const std::optional<ByteView> row = TRY(txn_.find(stats_, key));
    const auto before = row ? values::read_varint(*row) : values::Varint();
    if (!before) return fail(malformed("t_stat varint"));
    const uint64_t after = bumped(before->value, delta);
    if (after == before->value) return {};
    if (after == 0) return txn_.remove(stats_, key);
    return txn_.put(stats_, key, values::encode_varint(after));
  }

  Result<> bump_corpus_row(const Key& key, int64_t doc_delta, int64_t len_delta) {
    const std::optional<ByteView> row = TRY(txn_.find(stats_, key));
    const auto before = row ? values::decode_corpus(*row) : values::Corpus();
    if (!before) return fail(malformed("t_stat corpus"));
    const values::Corpus after{bumped(before->doc_count, doc_delta),
                               bumped(before->total_len, len_delta)};
    if (after == *before) return {};
    if (after == values::Corpus()) return txn_.remove(stats_, key);
    return txn_.put(stats_, key, values::encode_corpus(after));
  }

  rivize::Txn& txn_;
  rivize::ColumnFamily& postings_;
  rivize::ColumnFamily& stats_;
  const uint32_t shard_;
  Result<> status_;
};

}  // namespace

Result<> maintain_postings(rivize::Txn& txn, const Store& store, uint32_t shard,
                           const Uuid16& element, ElementRef before, ElementRef after) {
  VeskPostingSink sink(txn, store, shard);
  postings::maintain(sink, element, before, after);
  return sink.status();
}

}  // namespace kelbrant::graph
