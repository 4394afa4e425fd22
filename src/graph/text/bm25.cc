#include "graph/text/bm25.h"

#include <algorithm>
#include <map>
#include <optional>
#include <ranges>
#include <string>
#include <utility>
#include <vector>

#include "graph/meta.h"
#include "graph/text/postings.h"
#include "graph/types.h"
#include "storage/scan.h"
#include "storage/values.h"
#include "wire/codec.h"

namespace kelbrant::graph {
namespace {

namespace values = storage::values;
using storage::MetaTag;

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

Result<> ensure_docid(rivize::Txn& txn, const Store& store, uint32_t shard, const Uuid16& element) {
  const Key forward_key = keys::docid_key(shard, element);
  if (TRY(txn.find(store[Cf::kDDocid], forward_key))) return {};

  const uint64_t next =
      TRY(read_meta_number(txn, store, shard, MetaTag::kNextDocid, "docid counter"));
  if (!std::in_range<uint32_t>(next)) {
    return fail(invalid_batch("docid space exhausted (u32)"));
  }

  const auto docid = static_cast<uint32_t>(next);
  TRY(txn.put(store[Cf::kDDocid], forward_key, Key::of(docid)));
  TRY(txn.put(store[Cf::kDDocid], keys::docid_reverse_key(shard, docid), element.view()));
  return write_meta_number(txn, store, shard, MetaTag::kNextDocid, next + 1);
}

// Nothing for a record that is absent or cannot be read.
template <wire::Message Record>
Result<std::optional<fields::Document>> document_in(rivize::Txn& txn, rivize::ColumnFamily& family,
                                                    const Key& key) {
  const std::optional<ByteView> row = TRY(txn.find(family, key));
  if (!row) return std::nullopt;
  const auto record = wire::decode<Record>(*row);
  return record ? fields::extract(&*record) : std::nullopt;
}

// Completes the rows of an element that is in the index. `suspects` are words whose terms they may
// lack; others are those of its text that are not plain ASCII.
Result<> index_anew(rivize::Txn& txn, const Store& store, uint32_t shard, uint8_t field,
                    const Uuid16& element, std::string suspects) {
  const Key length_key = keys::stat_doclen_key(shard, field, element);
  const std::optional<ByteView> length_row = TRY(txn.find(store[Cf::kTStat], length_key));
  if (!length_row) return {};
  const auto old_length = values::read_varint(*length_row);
  if (!old_length) return fail(malformed("t_stat doclen varint"));
  const Key key = keys::uuid_key(shard, element);
  const auto document = TRY(field == fields::kEdgeNameAndFact
                                ? document_in<pb::EdgeRecord>(txn, store[Cf::kGEdge], key)
                                : document_in<pb::NodeRecord>(txn, store[Cf::kGNode], key));
  if (!document || document->field != field) return {};

  for (const auto part : std::views::split(document->text, ' ')) {
    const std::string_view word(part);
    const bool is_ascii = std::ranges::all_of(word, [](uint8_t c) { return c < 0x80; });
    if (!is_ascii) suspects.append(" ").append(word);
  }
  const TermFreqs suspected = Tokenizer().term_freqs(suspects);

  VeskPostingSink sink(txn, store, shard);
  int64_t length = 0;
  for (const auto& [term, frequency] : Tokenizer().term_freqs(document->text)) {
    length += frequency;
    if (!suspected.contains(term)) continue;
    const Key posting = keys::post_key(shard, field, term, element);
    if (!TRY(txn.find(store[Cf::kTPost], posting))) sink.bump_df(field, term, +1);
    sink.put_post(field, term, element, frequency);
  }
  sink.set_doclen(field, element, length);
  sink.bump_corpus(field, 0, length - static_cast<int64_t>(old_length->value));
  return sink.status();
}

}  // namespace

Result<uint64_t> renew_old_terms(const Store& store, uint32_t shard) {
  // As in keys: the field, the term and its end.
  std::vector<Bytes> old_terms;
  const Key frequencies = Key::of(shard, keys::tag::Stat::kDocFrequency);
  rivize::Txn txn = store.begin();
  TRY(storage::scan_prefix(txn, store[Cf::kTStat], frequencies, [&](ByteView key, ByteView) {
    const ByteView name = key.substr(frequencies.size());
    if (name.size() > 2 && !Tokenizer::is_current(name.substr(1, name.size() - 2)))
      old_terms.emplace_back(name);
  }));
  if (old_terms.empty()) return 0;

  std::map<std::pair<uint8_t, Uuid16>, std::vector<const Bytes*>> documents;
  for (const Bytes& name : old_terms) {
    const auto add = [&](ByteView key, ByteView) {
      const std::optional<Uuid16> element = keys::trailing_uuid(key);
      if (element) documents[{name.front(), *element}].push_back(&name);
    };
    TRY(storage::scan_prefix(txn, store[Cf::kTPost], Key::of(shard, name), add));
  }
  for (const auto& [document, names] : documents) {
    const auto& [field, element] = document;
    txn = store.begin();
    std::string terms;
    for (const Bytes* name : names) {
      TRY(txn.remove(store[Cf::kTPost], Key::of(shard, *name, element)));
      terms.append(" ").append(name->substr(1, name->size() - 2));
    }
    TRY(index_anew(txn, store, shard, field, element, std::move(terms)));
    TRY(txn.commit());
  }
  // Last, as they tell an interrupted call's successor what is left.
  txn = store.begin();
  for (const Bytes& name : old_terms) {
    TRY(txn.remove(store[Cf::kTStat], Key::of(frequencies, name)));
  }
  TRY(txn.commit());
  return documents.size();
}

Result<> maintain_postings(rivize::Txn& txn, const Store& store, uint32_t shard,
                           const Uuid16& element, ElementRef before, ElementRef after,
                           const Tokenizer& tokenizer) {
  if (fields::field_of(after)) TRY(ensure_docid(txn, store, shard, element));
  VeskPostingSink sink(txn, store, shard);
  postings::maintain(sink, element, before, after, tokenizer);
  return sink.status();
}

Result<uint32_t> parse_docid(ByteView value) {
  if (value.size() != sizeof(uint32_t)) {
    return fail(malformed("docid value is not 4 bytes"));
  }
  return load_be<uint32_t>(value.data());
}

}  // namespace kelbrant::graph
