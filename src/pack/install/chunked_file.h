// A file that comes in pieces, from a store or another node, and is read once from front to back,
// as `PackReader` does. So a pack can be checked where it lies, without a copy on the disk.

#pragma once

#include <functional>
#include <utility>

#include "base/files/file.h"

namespace kelbrant::pack {

// For one thread at a time.
class ChunkedFile final : public File {
 public:
  // The next piece; an empty one at the end.
  using Next = std::move_only_function<IoResult<Bytes>()>;

  explicit ChunkedFile(Next next) : next_(std::move(next)) {}

  IoResult<size_t> read_at(uint64_t offset, std::span<char> buffer) const override;

  IoResult<uint64_t> size() const override { return refused<uint64_t>(); }
  IoResult<> write_at(uint64_t, ByteView) override { return refused(); }
  IoResult<> truncate(uint64_t) override { return refused(); }
  IoResult<> sync_data() override { return refused(); }
  IoResult<> sync() override { return refused(); }
  void start_writeback(uint64_t, uint64_t) override {}
  IoResult<bool> try_lock(Lock) override { return refused<bool>(); }
  IoResult<> close() override { return {}; }

 private:
  template <typename T = void>
  static IoResult<T> refused() {
    return fail(IoError::other("a file that comes in pieces can only be read"));
  }

  mutable Next next_;
  mutable Bytes piece_;
  mutable size_t used_ = 0;  // of the piece
  mutable uint64_t position_ = 0;
  mutable bool ended_ = false;
};

}  // namespace kelbrant::pack
