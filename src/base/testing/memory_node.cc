#include "base/testing/memory_node.h"

#include <algorithm>
#include <cstring>
#include <set>
#include <utility>

namespace kelbrant {
namespace {

// A node that several names lead to is copied once.
using Copies = std::map<const MemoryNode*, std::shared_ptr<MemoryNode>>;

void apply_change(const MemoryNode::NameChange& change, MemoryNode::Entries& entries) {
  entries.erase(change.removed);
  if (!change.added.empty()) entries[change.added] = change.node;
}

std::shared_ptr<MemoryNode> exact_copy(const MemoryNode& node, Copies& copies) {
  if (const auto known = copies.find(&node); known != copies.end()) return known->second;
  const auto copy = copies[&node] = std::make_shared<MemoryNode>(node);
  copy->lock_holders = 0;
  for (auto& [name, child] : copy->entries) child = exact_copy(*child, copies);
  for (auto& [name, child] : copy->synced_entries) child = exact_copy(*child, copies);
  for (auto& change : copy->unsynced_changes) {
    if (change.node) change.node = exact_copy(*change.node, copies);
  }
  return copy;
}

MemoryNode::Entries surviving_entries(const MemoryNode& dir, PowerLoss loss, Random& random) {
  MemoryNode::Entries entries = dir.synced_entries;
  if (loss != PowerLoss::kSomeOfEach) return entries;
  // No file system lets a change overtake an earlier one of the same name.
  std::set<std::string_view> held_back;
  for (const auto& change : dir.unsynced_changes) {
    if (held_back.contains(change.removed) || held_back.contains(change.added) ||
        random.one_in(3)) {
      held_back.insert({change.removed, change.added});
      held_back.erase("");
    } else {
      apply_change(change, entries);
    }
  }
  return entries;
}

std::shared_ptr<MemoryNode> survivor(const MemoryNode& node, PowerLoss loss, Random& random,
                                     Copies& copies) {
  if (const auto known = copies.find(&node); known != copies.end()) return known->second;
  const auto copy = copies[&node] = std::make_shared<MemoryNode>();
  copy->is_directory = node.is_directory;
  copy->modified_ns = node.modified_ns;
  if (node.is_directory) {
    copy->entries = surviving_entries(node, loss, random);
    for (auto& [name, child] : copy->entries) child = survivor(*child, loss, random, copies);
    copy->synced_entries = copy->entries;
  } else {
    const bool as_synced = loss == PowerLoss::kEverything || node.version == node.synced_version;
    copy->content = as_synced ? node.synced_content
                              : PagedBytes::mix(node.synced_content, node.content, random);
    copy->synced_content = copy->content;
  }
  return copy;
}

}  // namespace

size_t PagedBytes::read(uint64_t offset, std::span<char> buffer) const {
  if (offset >= size_) return 0;
  const size_t total = std::min<uint64_t>(buffer.size(), size_ - offset);
  for (size_t done = 0; done < total;) {
    const size_t within = (offset + done) % kPageSize;
    const size_t count = std::min(total - done, kPageSize - within);
    if (const auto& page = pages_[(offset + done) / kPageSize]) {
      std::memcpy(&buffer[done], page->data() + within, count);
    } else {
      std::memset(&buffer[done], 0, count);
    }
    done += count;
  }
  return total;
}

void PagedBytes::write(uint64_t offset, ByteView bytes) {
  static constexpr Page kZeros = {};
  if (!bytes.empty() && offset + bytes.size() > size_) resize(offset + bytes.size());
  while (!bytes.empty()) {
    const size_t within = offset % kPageSize;
    const size_t count = std::min(bytes.size(), kPageSize - within);
    std::shared_ptr<Page> page = copy_of_page(offset / kPageSize);
    std::memcpy(page->data() + within, bytes.data(), count);
    if (std::memcmp(page->data(), kZeros.data(), kPageSize) == 0) page = nullptr;
    pages_[offset / kPageSize] = std::move(page);
    bytes.remove_prefix(count);
    offset += count;
  }
}

void PagedBytes::resize(uint64_t size) {
  pages_.resize((size + kPageSize - 1) / kPageSize);
  if (const size_t within = size % kPageSize; size < size_ && within != 0) {
    std::shared_ptr<Page> page = copy_of_page(pages_.size() - 1);
    std::memset(page->data() + within, 0, kPageSize - within);
    pages_.back() = std::move(page);
  }
  size_ = size;
}

void PagedBytes::revert_unchanged(const PagedBytes& given_up, const PagedBytes& synced) {
  for (size_t i = 0; i < std::min(pages_.size(), given_up.pages_.size()); ++i) {
    if (pages_[i] && pages_[i] == given_up.pages_[i]) {
      pages_[i] = i < synced.pages_.size() ? synced.pages_[i] : nullptr;
    }
  }
}

PagedBytes PagedBytes::mix(const PagedBytes& synced, const PagedBytes& current, Random& random) {
  PagedBytes mixed = current;
  mixed.resize(std::max(synced.size_, current.size_));
  // Varied from cut to cut, so that one lost page among many is as usual as many lost.
  const uint64_t odds = uint64_t{1} << random.below(5);
  for (size_t i = 0; i < mixed.pages_.size(); ++i) {
    if (i >= current.pages_.size() || random.one_in(odds)) {
      mixed.pages_[i] = i < synced.pages_.size() ? synced.pages_[i] : nullptr;
    }
  }
  const uint64_t lengths[] = {
      synced.size_, current.size_,
      random.between(std::min(synced.size_, current.size_), mixed.size_ + 1)};
  mixed.resize(lengths[random.below(std::size(lengths))]);
  return mixed;
}

std::shared_ptr<PagedBytes::Page> PagedBytes::copy_of_page(size_t index) const {
  return pages_[index] ? std::make_shared<Page>(*pages_[index]) : std::make_shared<Page>();
}

void MemoryNode::change_names(NameChange change) {
  apply_change(change, entries);
  unsynced_changes.push_back(std::move(change));
  ++version;
}

void MemoryNode::sync_names(uint64_t up_to_version) {
  auto change = unsynced_changes.begin();
  for (; synced_version < up_to_version; ++synced_version) apply_change(*change++, synced_entries);
  unsynced_changes.erase(unsynced_changes.begin(), change);
}

uint64_t MemoryNode::total_size() const {
  uint64_t total = content.size();
  for (const auto& [name, child] : entries) total += child->total_size();
  return total;
}

std::shared_ptr<MemoryNode> tree_after_kill(const MemoryNode& root) {
  Copies copies;
  return exact_copy(root, copies);
}

std::shared_ptr<MemoryNode> tree_after_power_cut(const MemoryNode& root, PowerLoss loss,
                                                 Random& random) {
  Copies copies;
  return survivor(root, loss, random, copies);
}

}  // namespace kelbrant
