#include "edge/grpc/outbox.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "edge/grpc/inbox.h"

namespace kelbrant::edge {
namespace {

constexpr size_t kSmall = 16 << 10;

}  // namespace

void Outbox::push_message(uint8_t flag, Bytes message) {
  const size_t packed_size = message.size() < kSmall ? message.size() : 0;
  if (pieces_.empty() || pieces_.back().size() >= kSmall) {
    pieces_.emplace_back().reserve(kMessagePrefixSize + packed_size);
  }
  Bytes& last = pieces_.back();
  last += static_cast<char>(flag);
  append_be<uint32_t>(last, message.size());
  last.append(message, 0, packed_size);
  size_ += kMessagePrefixSize + packed_size;
  if (packed_size == 0) push_bytes(std::move(message));
}

void Outbox::push_bytes(Bytes bytes) {
  size_ += bytes.size();
  if (!bytes.empty()) pieces_.push_back(std::move(bytes));
}

void Outbox::splice(Outbox& other) {
  if (pieces_.empty()) {
    pieces_.swap(other.pieces_);
  } else {
    std::ranges::move(other.pieces_, std::back_inserter(pieces_));
    other.pieces_.clear();
  }
  size_ += std::exchange(other.size_, 0);
}

void Outbox::take(size_t count, Bytes& out) {
  size_ -= count;
  auto piece = pieces_.begin();
  while (count > 0) {
    const ByteView part = ByteView(*piece).substr(taken_of_first_, count);
    out.append(part);
    count -= part.size();
    taken_of_first_ += part.size();
    if (taken_of_first_ == piece->size()) {
      ++piece;
      taken_of_first_ = 0;
    }
  }
  pieces_.erase(pieces_.begin(), piece);
}

}  // namespace kelbrant::edge
