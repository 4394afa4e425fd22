#include "graph/text/bm25.h"

#include <algorithm>
#include <optional>
#include <string_view>
#include <utility>

#include "graph/meta.h"
#include "graph/text/tokenizer.h"
#include "graph/types.h"
#include "storage/values.h"

namespace kelbrant::graph {
namespace {

namespace values = storage::values;
using storage::MetaTag;

// Counts stop at 0.
uint64_t bumped(uint64_t count, int64_t delta) {
  return delta >= 0 ? count + delta : count - std::min(count, -static_cast<uint64_t>(delta));
}

int64_t length_of(const TermFreqs& terms) {
  uint32_t length = 0;
  for (const auto& [term, frequency] : terms) length += frequency;
  return length;
}

// Writes what differs between two versions of an element.
class PostingsDiff {
 public:
  PostingsDiff(const ShardView& at, const Uuid16& element)
      : txn_(at.txn),
        postings_(at.store[Cf::kTPost]),
        stats_(at.store[Cf::kTStat]),
        shard_(at.shard),
        element_(element) {}

  // In one field. A version that has no document there is null; one without words has a length.
  Result<> write(uint8_t field, const TermFreqs* before, const TermFreqs* after) {
    const TermFreqs none;
    const TermFreqs& old_terms = before ? *before : none;
    const TermFreqs& new_terms = after ? *after : none;
    for (const auto& [term, frequency] : new_terms) {
      const uint32_t* const earlier = old_terms.get(term);
      if (earlier && *earlier == frequency) continue;
      TRY(txn_.put(postings_, keys::post_key(shard_, field, term, element_),
                   values::encode_varint(frequency)));
      if (!earlier) TRY(bump_frequency(keys::stat_df_key(shard_, field, term), +1));
    }
    for (const auto& [term, frequency] : old_terms) {
      if (new_terms.contains(term)) continue;
      TRY(txn_.remove(postings_, keys::post_key(shard_, field, term, element_)));
      TRY(bump_frequency(keys::stat_df_key(shard_, field, term), -1));
    }

    const Key length_key = keys::stat_doclen_key(shard_, field, element_);
    const int64_t length = length_of(new_terms);
    const int64_t growth = length - length_of(old_terms);
    if (!after) {
      TRY(txn_.remove(stats_, length_key));
    } else if (!before || growth != 0) {
      TRY(txn_.put(stats_, length_key, values::encode_varint(length)));
    }
    const int documents = (after ? 1 : 0) - (before ? 1 : 0);
    return bump_corpus(keys::stat_corpus_key(shard_, field), documents, growth);
  }

 private:
  // The number of documents that have a term.
  Result<> bump_frequency(const Key& key, int64_t delta) {
    const std::optional<ByteView> row = TRY(txn_.find(stats_, key));
    const auto before = row ? values::read_varint(*row) : values::Varint();
    if (!before) return fail(malformed("t_stat varint"));
    const uint64_t after = bumped(before->value, delta);
    if (after == before->value) return {};
    if (after == 0) return txn_.remove(stats_, key);
    return txn_.put(stats_, key, values::encode_varint(after));
  }

  Result<> bump_corpus(const Key& key, int64_t doc_delta, int64_t len_delta) {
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
  const Uuid16& element_;
};

// A row of another size is an error with the text `damage`.
Result<std::optional<uint32_t>> find_docid(const ShardView& at, const Uuid16& element,
                                           std::string_view damage) {
  const auto row = TRY(at.find(Cf::kDDocid, keys::docid_key(at.shard, element)));
  if (!row) return std::nullopt;
  if (row->size() != sizeof(uint32_t)) return fail(malformed(damage));
  return load_be<uint32_t>(row->data());
}

Result<> ensure_docid(const ShardView& at, const Uuid16& element) {
  const Key forward_key = keys::docid_key(at.shard, element);
  if (TRY(at.find(Cf::kDDocid, forward_key))) return {};

  const uint64_t next = TRY(read_meta_number(at, MetaTag::kNextDocid, "docid counter"));
  if (!std::in_range<uint32_t>(next)) {
    return fail(invalid_batch("docid space exhausted (u32)"));
  }

  const auto docid = static_cast<uint32_t>(next);
  TRY(at.txn.put(at.store[Cf::kDDocid], forward_key, Key::of(docid)));
  TRY(at.txn.put(at.store[Cf::kDDocid], keys::docid_reverse_key(at.shard, docid), element.view()));
  return write_meta_number(at, MetaTag::kNextDocid, next + 1);
}

}  // namespace

Result<> maintain_postings(const ShardView& at, const Uuid16& element, ElementRef before,
                           ElementRef after) {
  const std::optional<fields::Document> old_doc = fields::extract(before);
  const std::optional<fields::Document> new_doc = fields::extract(after);
  if (old_doc == new_doc) return {};

  const TermFreqs old_terms = old_doc ? term_freqs(old_doc->text) : TermFreqs();
  const TermFreqs new_terms = new_doc ? term_freqs(new_doc->text) : TermFreqs();
  PostingsDiff diff(at, element);
  if (old_doc && new_doc && old_doc->field == new_doc->field) {
    return diff.write(new_doc->field, &old_terms, &new_terms);
  }
  if (old_doc) TRY(diff.write(old_doc->field, &old_terms, nullptr));
  if (new_doc) {
    TRY(ensure_docid(at, element));
    TRY(diff.write(new_doc->field, nullptr, &new_terms));
  }
  return {};
}

Result<std::optional<uint32_t>> read_docid(const ShardView& at, const Uuid16& element) {
  return find_docid(at, element, "docid value is not 4 bytes");
}

Result<> delete_docid(const ShardView& at, const Uuid16& element) {
  const std::optional<uint32_t> docid =
      TRY(find_docid(at, element, "docid forward value is not 4 bytes"));
  if (!docid) return {};
  TRY(at.txn.remove(at.store[Cf::kDDocid], keys::docid_key(at.shard, element)));
  return at.txn.remove(at.store[Cf::kDDocid], keys::docid_reverse_key(at.shard, *docid));
}

}  // namespace kelbrant::graph
