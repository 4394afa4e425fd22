#include "edge/transport/reset_filter.h"

#include <algorithm>

namespace kelbrant::edge {
namespace {

constexpr size_t kHeaderSize = 9;
constexpr uint8_t kHeadersType = 1;
constexpr uint8_t kResetType = 3;
constexpr size_t kResetSize = 4;

}  // namespace

void ResetFilter::feed(ByteView input, FunctionRef<void(ByteView)> pass) {
  // The first `kept` bytes of the input have been looked at and are to be passed on.
  size_t kept = 0;
  const auto cut_out = [&](size_t count) {
    if (kept > 0) pass(input.substr(0, kept));
    input.remove_prefix(kept + count);
    kept = 0;
  };
  while (kept < input.size()) {
    if (left_of_frame_ > 0) {
      const size_t count = std::min(left_of_frame_, input.size() - kept);
      left_of_frame_ -= count;
      dropping_ ? cut_out(count) : void(kept += count);
      continue;
    }
    const ByteView header = input.substr(kept, kHeaderSize - partial_header_.size());
    if (header.size() == kHeaderSize) {
      begin_frame(header);
      dropping_ ? cut_out(kHeaderSize) : void(kept += kHeaderSize);
      continue;
    }
    partial_header_.append(header);
    cut_out(header.size());
    if (partial_header_.size() == kHeaderSize) {
      begin_frame(partial_header_);
      if (!dropping_) pass(partial_header_);
      partial_header_.clear();
    }
  }
  cut_out(0);
}

void ResetFilter::begin_frame(ByteView header) {
  const uint8_t type = header[3];
  const uint32_t stream = load_be<uint32_t>(header.data() + 5) & 0x7fffffff;
  left_of_frame_ = load_be<uint32_t>(header.data()) >> 8;
  if (type == kHeadersType) last_opened_ = std::max(last_opened_, stream);
  dropping_ = type == kResetType && left_of_frame_ == kResetSize && stream % 2 == 1 &&
              stream > last_opened_;
}

}  // namespace kelbrant::edge
