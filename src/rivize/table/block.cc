#include "rivize/table/block.h"

#include <new>

#include "rivize/table/format.h"

namespace kelbrant::rivize {
namespace {

// The restart points are of no use once every entry has been located.
Result<ByteView> without_restarts(ByteView body) {
  if (body.size() < sizeof(uint32_t)) return corrupt_table();
  const uint64_t count = load_le<uint32_t>(body.data() + body.size() - sizeof(uint32_t));
  const uint64_t trailer = (count + 1) * sizeof(uint32_t);
  if (count == 0 || trailer > body.size()) return corrupt_table();
  // The first point is always 0. If not, these are entries, and the footer's flag is damaged.
  const ByteView entries = body.substr(0, body.size() - trailer);
  if (load_le<uint32_t>(entries.data() + entries.size()) != 0) return corrupt_table();
  return entries;
}

struct Survey {
  size_t count = 0;
  size_t prefix_size = 0;
};

Result<Survey> survey(ByteView entries) {
  const char* const end = entries.data() + entries.size();
  size_t count = 0;
  ByteView first_key;
  Entry entry;
  for (const char* at = entries.data(); at != end; ++count) {
    at = decode_entry(at, end, entry);
    // No version has sequence 0, but restart points look like one. They are met here when the
    // footer, which has no checksum, has lost the flag that announces them.
    if (at == nullptr || (entry.seq == 0 && entry.key.empty() && count > 0)) {
      return fail(Error(Error::Kind::kCorruption, "sst: malformed entry"));
    }
    if (count == 0) first_key = entry.key;
  }
  if (count == 0) return corrupt_table();
  return Survey{count, common_prefix_size(first_key, entry.key)};
}

}  // namespace

Block::Block(size_t charge, size_t size, size_t entry_bytes, Comparator comparator)
    : CacheItem(charge), size_(size), entry_bytes_(entry_bytes), comparator_(comparator) {}

Result<std::unique_ptr<Block>> Block::parse(ByteView body, bool has_restarts,
                                            Comparator comparator) {
  if (has_restarts) body = TRY(without_restarts(body));
  const auto [count, prefix_size] = TRY(survey(body));

  const size_t bytes = entries_offset(count) + body.size();
  std::unique_ptr<Block> block(::new (::operator new(bytes))
                                   Block(bytes, count, body.size(), comparator));
  auto* const heads = const_cast<uint64_t*>(block->heads());
  auto* const offsets = const_cast<uint32_t*>(block->offsets());
  auto* const entries = const_cast<char*>(block->entries());
  body.copy(entries, body.size());

  const char* at = entries;
  for (size_t position = 0; position < count; ++position) {
    offsets[position] = at - entries;
    Entry entry;
    at = decode_entry(at, entries + body.size(), entry);
    heads[position] = key_head(entry.key, prefix_size);
    if (position == 0) block->prefix_ = entry.key.substr(0, prefix_size);
  }
  return block;
}

Candidates Block::candidates(ByteView key) const {
  const KeyHeads keys{prefix_, {heads(), comparator_.is_bytewise() ? size_ : 0}};
  const Candidates found = keys.candidates(key, size_);
  if (found.low < size_) prefetch_entries(found.low, 128);
  if (found.low < found.high) prefetch_entries(found.high - 1, 192);
  return found;
}

size_t Block::lower_bound(ByteView key, uint64_t seq, Candidates candidates) const {
  return candidates.search([&](size_t position) {
    prefetch_entries(position, 128);
    Entry entry;
    read(position, entry);
    return comparator_.compare(entry.key, entry.seq, key, seq) < 0;
  });
}

}  // namespace kelbrant::rivize
