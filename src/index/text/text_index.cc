#include "index/text/text_index.h"

#include <algorithm>
#include <utility>

#include "base/threads/computing_turn.h"
#include "graph/ascending_lookup.h"
#include "graph/text/fields.h"
#include "graph/text/tokenizer.h"
#include "storage/scan.h"
#include "storage/snapshot/snapshot.h"
#include "storage/values.h"
#include "wire/pb/projections.h"

namespace kelbrant::index {
namespace {

using graph::RowChange;
using storage::AclTag;
using storage::Cf;
using storage::ElementKind;
namespace keys = storage::keys;
namespace values = storage::values;

constexpr Cf kFollowed[] = {Cf::kTPost, Cf::kTStat, Cf::kGNode, Cf::kGEdge};

std::optional<AclTag> tag_in(ElementKind kind, ByteView record) {
  const auto tag_of = [](const auto& projection) -> std::optional<AclTag> {
    if (!projection) return std::nullopt;
    const auto tag = AclTag::from_bytes(projection->acl_tag);
    return tag ? std::optional(*tag) : std::nullopt;
  };
  return kind == ElementKind::kNode ? tag_of(wire::decode<pb::NodeTagProjection>(record))
                                    : tag_of(wire::decode<pb::EdgeTagProjection>(record));
}

// Nothing for a record that cannot be read.
std::optional<graph::fields::Document> text_in(const RowChange& record) {
  const auto extract = [](const auto& decoded) {
    return decoded ? graph::fields::extract(&*decoded) : std::nullopt;
  };
  return record.family == Cf::kGNode ? extract(wire::decode<pb::NodeRecord>(*record.value))
                                     : extract(wire::decode<pb::EdgeRecord>(*record.value));
}

// Of a row that the state machine has just written.
uint32_t number_in(ByteView value) {
  const auto number = values::read_varint(value);
  return number ? static_cast<uint32_t>(number->value) : 0;
}

struct DocumentLength {
  uint8_t field;
  Uuid16 element;
};

// Nothing for the other rows of `t_stat`.
std::optional<DocumentLength> parse_length_key(ByteView key) {
  constexpr size_t kPrefixSize = keys::kShardSize + 2;
  if (key.size() != kPrefixSize + Uuid16::kSize ||
      key[keys::kShardSize] != std::to_underlying(keys::tag::Stat::kDocLength)) {
    return std::nullopt;
  }
  return DocumentLength{static_cast<uint8_t>(key[keys::kShardSize + 1]),
                        Uuid16::load(&key[kPrefixSize])};
}

}  // namespace

std::shared_ptr<TextIndex> TextIndex::follow(graph::Feed& feed, const storage::Store& store,
                                             uint32_t shard, size_t cache_bytes) {
  const std::shared_ptr<TextIndex> index(new TextIndex(store, shard, cache_bytes));
  feed.follow(kFollowed, index);
  return index;
}

Result<> TextIndex::load() {
  const WriteLock lock(mutex_);
  return load_documents();
}

Result<TextView> TextIndex::view(std::span<const LeafKey> leaves, const graph::AclFilter& filter) {
  std::vector<Bytes> names;
  names.reserve(leaves.size());
  for (const auto& [field, term] : leaves) {
    names.push_back(keys::posting_name(field, term).to_bytes());
  }
  if (auto view = view_of_resident(names, filter)) return *std::move(view);

  std::vector<PostingCache::Term*> terms;
  terms.reserve(names.size());
  const WriteLock lock(mutex_);
  for (const Bytes& name : names) terms.push_back(&cache_.hold(name));
  const Result<> loaded = load_terms(leaves, terms);
  TextView view;
  if (loaded) {
    view.documents = resident_.documents.pages();
    view.visible = resident_.scopes.visible(filter);
    view.postings.reserve(terms.size());
    for (const PostingCache::Term* term : terms) view.postings.push_back(term->postings);
  }
  for (PostingCache::Term* term : terms) cache_.release(*term);
  cache_.make_room();
  if (!loaded && loaded.error().code() == Error::kStorage) {
    return fail(loaded.error().within("storage error"));
  }
  TRY(loaded);
  return view;
}

std::optional<TextView> TextIndex::view_of_resident(std::span<const Bytes> names,
                                                    const graph::AclFilter& filter) {
  std::vector<Cow<PostingList>> postings;
  postings.reserve(names.size());
  const ReadLock lock(mutex_);
  if (!is_loaded_ || installs_ != store_.installs()) return std::nullopt;
  for (const Bytes& name : names) {
    const Cow<PostingList>* list = cache_.find(name);
    if (!list) return std::nullopt;
    postings.push_back(*list);
  }
  return TextView{.documents = resident_.documents.pages(),
                  .visible = resident_.scopes.visible(filter),
                  .postings = std::move(postings)};
}

// --- Reading the store ---

// Fails while a snapshot is replacing the shard's rows, which are inconsistent until it is done. No
// search starts then, but one may have started before.
Result<rivize::Txn> TextIndex::begin_read() const {
  rivize::Txn txn = store_.begin();
  TRY(storage::require_all_rows({txn, store_, shard_}));
  return txn;
}

void TextIndex::wait_for_load() {
  const uint64_t seen = loads_;
  const WriteUnlock unlock(mutex_);
  ComputingTurn::pass_on();
  loads_.wait(seen);
}

void TextIndex::end_load() {
  ++loads_;
  loads_.notify_all();
}

// Commits that come meanwhile are collected in `missed_` and applied at the end, in order. The
// transaction may have seen some of them; applying them is idempotent.
Result<> TextIndex::load_documents() {
  if (installs_ != store_.installs()) forget();
  while (!is_loaded_) {
    if (is_loading_) {
      wait_for_load();
      continue;
    }
    is_loading_ = true;
    missed_.clear();
    const uint64_t replacements = replacements_;
    Result<Resident> resident = read_documents();
    is_loading_ = false;
    end_load();
    const std::vector<MissedCommit> missed = std::exchange(missed_, {});
    if (replacements != replacements_) continue;
    resident_ = TRY(std::move(resident));
    is_loaded_ = true;

    for (const MissedCommit& commit : missed) {
      std::vector<RowChange> changes;
      for (const MissedRow& row : commit) changes.push_back({row.family, row.key, row.value});
      apply(changes);
    }
  }
  return {};
}

Result<TextIndex::Resident> TextIndex::read_documents() {
  const WriteUnlock unlock(mutex_);
  rivize::Txn txn = TRY(begin_read());
  Resident resident;
  for (uint8_t field = 0; field < graph::fields::kNames.size(); ++field) {
    const ElementKind kind = kind_of(field);
    // Both families are in the order of uuids, so one cursor finds all records.
    graph::AscendingLookup records(txn,
                                   store_[kind == ElementKind::kNode ? Cf::kGNode : Cf::kGEdge],
                                   keys::shard_prefix(shard_));
    const auto add = [&](ByteView key, ByteView value) -> Result<> {
      const auto row = parse_length_key(key);
      if (!row) return fail(graph::malformed("t_stat doclen key uuid"));
      const auto length = values::read_varint(value);
      if (!length) return fail(graph::malformed("t_stat doclen varint"));
      if (resident.documents.find(row->element, kind)) return {};

      const auto record = TRY(records.find(keys::uuid_key(shard_, row->element)));
      const uint32_t scope =
          resident.scopes.number_of(record ? tag_in(kind, *record) : std::nullopt);
      const uint32_t document = resident.documents.add(row->element, field);
      resident.documents.set_length(document, length->value);
      resident.documents.set_scope(document, scope);
      resident.scopes.add(scope, field, length->value);
      return {};
    };
    TRY(storage::scan_prefix(txn, store_[Cf::kTStat], keys::stat_doclen_prefix(shard_, field),
                             add));
  }
  return resident;
}

// Other threads may load some of the terms meanwhile. It starts again if the rows are replaced.
Result<> TextIndex::load_terms(std::span<const LeafKey> leaves,
                               std::span<PostingCache::Term* const> terms) {
  uint64_t replacements;
  do {
    TRY(load_documents());
    replacements = replacements_;
    for (size_t i = 0; i < terms.size() && replacements == replacements_;) {
      switch (terms[i]->state) {
        case PostingCache::State::kPresent:
          ++i;
          break;
        case PostingCache::State::kLoading:
          wait_for_load();
          break;
        case PostingCache::State::kAbsent:
          TRY(load_term(leaves[i], *terms[i]));
      }
    }
  } while (replacements != replacements_);
  return {};
}

Result<> TextIndex::load_term(const LeafKey& leaf, PostingCache::Term& term) {
  term.state = PostingCache::State::kLoading;
  const uint64_t replacements = replacements_;
  Result<PostingList> postings = read_postings(leaf);
  end_load();
  if (postings && replacements == replacements_) {
    cache_.finish_loading(term, *std::move(postings));
    return {};
  }
  cache_.fail_loading(term);
  if (replacements == replacements_) TRY(postings);
  return {};
}

// Reads the postings as of the call: the transaction and the copy of the documents show the same
// moment, but for one commit that may be visible in the store before `on_commit` is called.
Result<PostingList> TextIndex::read_postings(const LeafKey& leaf) {
  const Documents documents = resident_.documents;
  rivize::Txn txn = TRY(begin_read());
  const WriteUnlock unlock(mutex_);

  std::vector<Posting> postings;
  const auto add = [&](ByteView key, ByteView value) -> Result<> {
    const auto element = keys::trailing_uuid(key);
    const auto frequency = values::read_varint(value);
    if (!element || !frequency) return fail(graph::malformed("t_post varint"));
    const std::optional<uint32_t> document = documents.find(*element, kind_of(leaf.field));
    if (document && documents.pages()->field(*document) == leaf.field) {
      postings.push_back(
          {documents.pages()->place(*document), static_cast<uint32_t>(frequency->value)});
    }
    return {};
  };
  TRY(storage::scan_prefix(txn, store_[Cf::kTPost],
                           keys::post_prefix(shard_, leaf.field, leaf.term), add));
  std::ranges::sort(postings, {}, &Posting::place);
  return PostingList(postings);
}

// --- Following the feed ---

void TextIndex::on_replaced() {
  const WriteLock lock(mutex_);
  forget();
}

void TextIndex::forget() {
  installs_ = store_.installs();
  is_loaded_ = false;
  missed_.clear();
  resident_ = {};
  forget_postings();
}

void TextIndex::forget_postings() {
  ++replacements_;
  cache_.clear();
}

void TextIndex::on_commit(uint64_t, std::span<const RowChange> changes) {
  const WriteLock lock(mutex_);
  if (is_loaded_) {
    apply(changes);
    cache_.make_room();
  } else if (is_loading_) {
    MissedCommit& commit = missed_.emplace_back();
    for (const RowChange& row : changes) {
      commit.push_back({row.family, Bytes(row.key),
                        row.value ? std::optional<Bytes>(*row.value) : std::nullopt});
    }
  }
}

// The rows of one commit come in no order, but must be applied in this one: a posting is removed
// from its document's old place in the list, and added at the new one.
void TextIndex::apply(std::span<const RowChange> changes) {
  const auto apply_to = [&](auto family, bool removed, auto function) {
    for (const RowChange& row : changes) {
      if (family(row.family) && removed != row.value.has_value()) (this->*function)(row);
    }
  };
  const auto is_posting = [](Cf family) { return family == Cf::kTPost; };
  const auto is_length = [](Cf family) { return family == Cf::kTStat; };
  const auto is_record = [](Cf family) { return family == Cf::kGNode || family == Cf::kGEdge; };
  apply_to(is_posting, true, &TextIndex::apply_posting);
  apply_to(is_length, true, &TextIndex::apply_length);
  apply_to(is_length, false, &TextIndex::apply_length);
  apply_to(is_record, false, &TextIndex::apply_record);
  apply_to(is_posting, false, &TextIndex::apply_posting);
}

void TextIndex::apply_length(const RowChange& row) {
  const auto key = parse_length_key(row.key);
  if (!key) return;
  auto& [documents, scopes] = resident_;
  std::optional<uint32_t> document = documents.find(key->element, kind_of(key->field));
  if (!row.value) {
    if (!document || documents.pages()->field(*document) != key->field) return;
    leave_scope(*document);
    documents.remove(*document);
    return;
  }
  if (!document) document = documents.add(key->element, key->field);
  const uint32_t scope = documents.pages()->scope(*document);
  leave_scope(*document);
  documents.set_length(*document, number_in(*row.value));
  enter_scope(*document, scope);
}

void TextIndex::apply_record(const RowChange& row) {
  const ElementKind kind = row.family == Cf::kGNode ? ElementKind::kNode : ElementKind::kEdge;
  const auto element = keys::uuid_from_key(row.key);
  const auto document = element ? resident_.documents.find(*element, kind) : std::nullopt;
  if (!document) return;
  const Place from = resident_.documents.pages()->place(*document);
  const uint32_t scope = resident_.scopes.number_of(tag_in(kind, *row.value));
  if (scope == from.scope) return;
  // A new document has no postings yet.
  if (from.scope != kNoScope) move_postings(row, from, {scope, *document});
  leave_scope(*document);
  enter_scope(*document, scope);
}

// Moves the postings of an element whose access tag has changed. Its rows in `t_post` have not, so
// the text of its record must say which lists it is in.
void TextIndex::move_postings(const RowChange& record, Place from, Place to) {
  const auto text = text_in(record);
  if (!text) return forget_postings();
  for (const auto& [term, frequency] : graph::term_freqs(text->text)) {
    const storage::Key name = keys::posting_name(text->field, term);
    cache_.patch(name, {from, std::nullopt});
    cache_.patch(name, {to, frequency});
  }
}

void TextIndex::apply_posting(const RowChange& row) {
  constexpr size_t kEndSize = 1 + Uuid16::kSize;
  if (row.key.size() <= keys::kShardSize + kEndSize) return;
  const ByteView name =
      row.key.substr(keys::kShardSize, row.key.size() - keys::kShardSize - kEndSize);
  const auto document =
      resident_.documents.find(*keys::trailing_uuid(row.key), kind_of(name.front()));
  if (!document) return;
  const auto frequency = row.value ? std::optional(number_in(*row.value)) : std::nullopt;
  cache_.patch(name, {resident_.documents.pages()->place(*document), frequency});
}

void TextIndex::leave_scope(uint32_t document) {
  const DocumentPages& pages = *resident_.documents.pages();
  if (pages.scope(document) == kNoScope) return;
  resident_.scopes.remove(pages.scope(document), pages.field(document), pages.length(document));
}

void TextIndex::enter_scope(uint32_t document, uint32_t scope) {
  resident_.documents.set_scope(document, scope);
  const DocumentPages& pages = *resident_.documents.pages();
  if (scope == kNoScope) return;
  resident_.scopes.add(scope, pages.field(document), pages.length(document));
}

}  // namespace kelbrant::index
