#include "rivize/iterator.h"

#include <utility>

#include "rivize/engine/iterator_impl.h"
#include "rivize/engine/spares.h"

namespace kelbrant::rivize {

using Kind = Bound::Kind;

void Iterator::Impl::open(ReadSources sources, Bound lower, Bound upper) {
  sources_ = std::move(sources);
  comparator_ = sources_.committed->levels->comparator();
  lower_ = {lower.kind, lower_key_.assign(lower.key)};
  upper_ = {upper.kind, upper_key_.assign(upper.key)};
  has_all_tables_ = false;
  skips_values_ = false;

  // Own writes come first and claim the read sequence, so they win over every committed version.
  if (const auto& own = sources_.own_writes) {
    memtable_cursors_.emplace_back(*own, own->max_seq(), sources_.read_seq);
  }
  for (const auto& memtable : sources_.committed->memtables) {
    if (!memtable->empty()) memtable_cursors_.emplace_back(*memtable, sources_.read_seq);
  }
  merge_sources(lower_, upper_);
}

void Iterator::Impl::reset() {
  table_cursors_.close();
  memtable_cursors_.clear();
  sources_ = {};
  stop({});
  clear_for_reuse(value_copy_);
  error_.reset();
}

void Iterator::Impl::merge_sources(const Bound& lower, const Bound& upper) {
  merge_.reset(comparator_);
  for (MemtableCursor& cursor : memtable_cursors_) merge_.add(cursor);
  table_cursors_.open(*sources_.committed->levels, lower, upper, merge_);
}

// `open` leaves out the tables beyond the bounds, but a seek may lead there.
void Iterator::Impl::add_tables_beyond_bounds() {
  if (std::exchange(has_all_tables_, true)) return;
  table_cursors_.close();
  merge_sources({}, {});
}

bool Iterator::Impl::is_below_lower(ByteView key) const {
  if (lower_.kind == Kind::kUnbounded) return false;
  return comparator_.compare(key, lower_.key) < (lower_.kind == Kind::kExcluded ? 1 : 0);
}

bool Iterator::Impl::is_above_upper(ByteView key) const {
  if (upper_.kind == Kind::kUnbounded) return false;
  return comparator_.compare(upper_.key, key) < (upper_.kind == Kind::kExcluded ? 1 : 0);
}

bool Iterator::Impl::is_live(const Entry& entry) const {
  return !entry.tombstone && !is_expired(entry.expiry, sources_.now_ns);
}

// Both seeks copy the target, which may be a view of this iterator's own value.
void Iterator::Impl::seek(ByteView target) {
  key_.assign(target);
  if (is_below_lower(key_)) add_tables_beyond_bounds();
  merge_.seek(key_, kMaxSeq);
  settle_forward(/*pass_current_key=*/false);
}

void Iterator::Impl::seek_for_prev(ByteView target) {
  key_.assign(target);
  if (is_above_upper(key_)) add_tables_beyond_bounds();
  merge_.seek_for_prev(key_, 0);
  settle_backward();
}

void Iterator::Impl::seek_to_first() {
  if (lower_.kind == Kind::kUnbounded) {
    merge_.seek_to_first();
  } else {
    merge_.seek(lower_.key, kMaxSeq);
  }
  if (lower_.kind == Kind::kExcluded) key_.assign(lower_.key);
  settle_forward(/*pass_current_key=*/lower_.kind == Kind::kExcluded);
}

void Iterator::Impl::seek_to_last() {
  switch (upper_.kind) {
    case Kind::kUnbounded:
      merge_.seek_to_last();
      break;
    case Kind::kIncluded:
      merge_.seek_for_prev(upper_.key, 0);
      break;
    case Kind::kExcluded:
      merge_.seek_before(upper_.key);
      break;
  }
  settle_backward();
}

void Iterator::Impl::next() {
  if (!valid_) return;
  merge_.is_forward() ? merge_.advance() : merge_.seek(key_, kMaxSeq);
  settle_forward(/*pass_current_key=*/true);
}

void Iterator::Impl::prev() {
  if (!valid_) return;
  if (merge_.is_forward()) merge_.seek_before(key_);
  settle_backward();
}

void Iterator::Impl::settle_forward(bool pass_current_key) {
  for (; merge_.valid(); merge_.advance()) {
    const Entry& entry = merge_.top().entry();
    if (pass_current_key && comparator_.equal(entry.key, key_)) continue;
    if (is_above_upper(entry.key)) break;
    if (entry.seq > sources_.read_seq) continue;
    key_.assign(entry.key);
    pass_current_key = true;
    if (!is_live(entry)) continue;

    const Result<ByteView> value = top_value();
    if (!value) return stop(fail(value.error()));
    value_ = *value;
    valid_ = !error_;
    return;
  }
  stop(merge_.status());
}

void Iterator::Impl::settle_backward() {
  while (merge_.valid() && !is_below_lower(merge_.top().entry().key)) {
    const Result<bool> shown = take_key_backward();
    if (!shown) return stop(fail(shown.error()));
    if (!*shown) continue;
    value_ = value_copy_;
    valid_ = !error_;
    return;
  }
  stop(merge_.status());
}

// Passes over all versions of one key. They come oldest first, so the last visible one decides.
Result<bool> Iterator::Impl::take_key_backward() {
  bool live = false;
  key_.assign(merge_.top().entry().key);
  do {
    if (const Entry& entry = merge_.top().entry(); entry.seq <= sources_.read_seq) {
      live = is_live(entry);
      if (live) value_copy_.assign(TRY(top_value()));
      if (!comparator_.is_hashable()) key_.assign(entry.key);  // as this version spells it
    }
    merge_.advance();
  } while (merge_.valid() && comparator_.equal(merge_.top().entry().key, key_));
  TRY(merge_.status());
  return live;
}

void Iterator::Impl::stop(const Result<>& status) {
  valid_ = false;
  value_ = {};
  if (!status) error_ = status.error();
}

Iterator::Iterator(std::unique_ptr<Impl> impl) : impl_(std::move(impl)) {}
Iterator::Iterator(Iterator&&) noexcept = default;
Iterator::~Iterator() { Spares<Impl>::give_back(std::move(impl_)); }

Iterator& Iterator::operator=(Iterator&& other) noexcept {
  Spares<Impl>::give_back(std::exchange(impl_, std::move(other.impl_)));
  return *this;
}

void Iterator::skip_values() { impl_->skips_values_ = true; }
void Iterator::seek(ByteView target) { impl_->seek(target); }
void Iterator::seek_for_prev(ByteView target) { impl_->seek_for_prev(target); }
void Iterator::seek_to_first() { impl_->seek_to_first(); }
void Iterator::seek_to_last() { impl_->seek_to_last(); }
void Iterator::next() { impl_->next(); }
void Iterator::prev() { impl_->prev(); }

bool Iterator::valid() const { return impl_->valid_; }
ByteView Iterator::key() const { return impl_->key_; }
ByteView Iterator::value() const { return impl_->value_; }

Result<> Iterator::status() const {
  if (impl_->error_) return fail(*impl_->error_);
  return {};
}

}  // namespace kelbrant::rivize
