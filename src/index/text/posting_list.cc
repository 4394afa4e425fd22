#include "index/text/posting_list.h"

#include <algorithm>
#include <utility>

namespace kelbrant::index {

PostingList::PostingList(std::span<const Posting> postings) : size_(postings.size()) {
  blocks_.reserve((size_ + kBlockSize - 1) / kBlockSize);
  while (!postings.empty()) {
    const auto block = postings.first(std::min(postings.size(), kBlockSize));
    blocks_.push_back({block.front().place, Cow(std::vector(block.begin(), block.end()))});
    postings = postings.subspan(block.size());
  }
}

size_t PostingList::block_of(Place place) const {
  const auto after = std::ranges::upper_bound(blocks_, place, {}, &Block::first);
  return after == blocks_.begin() ? 0 : after - blocks_.begin() - 1;
}

void PostingList::put(const Posting& posting) {
  if (blocks_.empty()) blocks_.push_back({posting.place, {}});
  size_t number = block_of(posting.place);
  std::vector<Posting>* postings = &blocks_[number].postings.edit();
  auto at = std::ranges::lower_bound(*postings, posting.place, {}, &Posting::place);
  if (at != postings->end() && at->place == posting.place) {
    *at = posting;
    return;
  }

  if (postings->size() == kBlockSize) {
    const auto middle = postings->begin() + kBlockSize / 2;
    std::vector<Posting> upper(middle, postings->end());
    const Place first_of_upper = upper.front().place;
    postings->erase(middle, postings->end());
    blocks_.insert(blocks_.begin() + number + 1, {first_of_upper, Cow(std::move(upper))});
    if (posting.place > first_of_upper) ++number;
    postings = &blocks_[number].postings.edit();
    at = std::ranges::lower_bound(*postings, posting.place, {}, &Posting::place);
  }
  postings->insert(at, posting);
  blocks_[number].first = std::min(blocks_[number].first, posting.place);
  ++size_;
}

void PostingList::erase(Place place) {
  if (!frequency(place)) return;
  const auto block = blocks_.begin() + block_of(place);
  std::vector<Posting>& postings = block->postings.edit();
  postings.erase(std::ranges::lower_bound(postings, place, {}, &Posting::place));
  if (postings.empty()) blocks_.erase(block);
  --size_;
}

size_t PostingList::bytes() const {
  constexpr size_t kBytesPerBlock = 96;  // with the handle and what the allocator adds
  return size_ * sizeof(Posting) + blocks_.size() * kBytesPerBlock;
}

std::optional<uint32_t> PostingList::frequency(Place place) const {
  if (blocks_.empty()) return std::nullopt;
  const std::vector<Posting>& postings = *blocks_[block_of(place)].postings;
  const auto at = std::ranges::lower_bound(postings, place, {}, &Posting::place);
  if (at == postings.end() || at->place != place) return std::nullopt;
  return at->frequency;
}

void PostingList::find(ScopeRange scopes, std::vector<std::span<const Posting>>& pieces) const {
  const auto scope = [](const Posting& posting) { return posting.place.scope; };
  for (size_t i = block_of({scopes.first, 0}); i < blocks_.size(); ++i) {
    if (blocks_[i].first.scope > scopes.last) break;
    const std::vector<Posting>& postings = *blocks_[i].postings;
    const auto begin = std::ranges::lower_bound(postings, scopes.first, {}, scope);
    const auto end = postings.back().place.scope <= scopes.last
                         ? postings.end()
                         : std::ranges::upper_bound(begin, postings.end(), scopes.last, {}, scope);
    if (begin != end) pieces.emplace_back(begin, end);
  }
}

}  // namespace kelbrant::index
