#include "index/text/posting_cache.h"

#include <utility>

namespace kelbrant::index {
namespace {

// A term with its entry in the hash table, but without its name and postings.
constexpr size_t kBytesPerTerm = 256;

}  // namespace

const Cow<PostingList>* PostingCache::find(ByteView name) const {
  const auto found = terms_.find(name);
  if (found == terms_.end() || found->second.state != State::kPresent) return nullptr;
  // Written only if it must change, since a write takes the cache line from all other threads.
  std::atomic<bool>& is_used = found->second.is_used;
  if (!is_used.load(std::memory_order_relaxed)) is_used.store(true, std::memory_order_relaxed);
  return &found->second.postings;
}

PostingCache::Term& PostingCache::hold(ByteView name) {
  auto found = terms_.find(name);
  if (found == terms_.end()) {
    found = terms_.try_emplace(Bytes(name)).first;
    count(found->second, kBytesPerTerm + name.size());
  }
  Term& term = found->second;
  ++term.holders;
  term.is_used = true;
  return term;
}

void PostingCache::make_room() {
  if (bytes_ <= max_bytes_) return;
  // Evicts more than necessary, so that not every search has to do it.
  const size_t wanted = max_bytes_ / 8 * 7;
  for (int round = 0; round < 2 && bytes_ > wanted; ++round) {
    for (auto place = terms_.begin(); place != terms_.end() && bytes_ > wanted;) {
      Term& term = place->second;
      if (term.holders > 0 || term.is_used.exchange(false)) {
        ++place;
      } else {
        bytes_ -= term.bytes;
        place = terms_.erase(place);
      }
    }
  }
}

void PostingCache::patch(ByteView name, const Patch& patch) {
  const auto found = terms_.find(name);
  if (found == terms_.end()) return;
  Term& term = found->second;
  if (term.state == State::kLoading) {
    term.missed.push_back(patch);
  } else if (term.state == State::kPresent) {
    const size_t before = term.postings->bytes();
    apply(patch, term.postings.edit());
    count(term, term.bytes + term.postings->bytes() - before);
  }
}

void PostingCache::finish_loading(Term& term, PostingList postings) {
  for (const Patch& patch : std::exchange(term.missed, {})) apply(patch, postings);
  count(term, term.bytes + postings.bytes());
  term.postings = Cow(std::move(postings));
  term.state = State::kPresent;
}

void PostingCache::fail_loading(Term& term) {
  term.missed = {};
  term.state = State::kAbsent;
}

void PostingCache::clear() {
  for (auto& [name, term] : terms_) {
    if (term.state != State::kPresent) continue;
    count(term, term.bytes - term.postings->bytes());
    term.postings = {};
    term.state = State::kAbsent;
  }
}

void PostingCache::apply(const Patch& patch, PostingList& postings) {
  if (patch.frequency) {
    postings.put({patch.place, *patch.frequency});
  } else {
    postings.erase(patch.place);
  }
}

void PostingCache::count(Term& term, size_t bytes) {
  bytes_ += bytes - term.bytes;
  term.bytes = bytes;
}

}  // namespace kelbrant::index
