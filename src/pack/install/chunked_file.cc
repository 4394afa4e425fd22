#include "pack/install/chunked_file.h"

#include <algorithm>

namespace kelbrant::pack {

IoResult<size_t> ChunkedFile::read_at(uint64_t offset, std::span<char> buffer) const {
  INVARIANT(offset == position_, "a file that comes in pieces is read from front to back");
  size_t filled = 0;
  while (filled < buffer.size() && !ended_) {
    if (used_ == piece_.size()) {
      piece_ = TRY(next_());
      used_ = 0;
      ended_ = piece_.empty();
      continue;
    }
    const size_t size = std::min(buffer.size() - filled, piece_.size() - used_);
    std::copy_n(piece_.data() + used_, size, buffer.data() + filled);
    filled += size;
    used_ += size;
  }
  position_ += filled;
  return filled;
}

}  // namespace kelbrant::pack
