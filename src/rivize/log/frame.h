// The unit of a write-ahead log: all records of one commit behind their length and checksum, so
// that replay finds a commit whole or not at all (see docs/rivize.md).

#pragma once

#include <cstddef>
#include <cstdint>
#include <limits>
#include <span>

#include "base/bytes.h"
#include "base/files/file.h"
#include "base/function_ref.h"
#include "rivize/common/record.h"
#include "rivize/error.h"

namespace kelbrant::rivize {

inline constexpr uint64_t kMaxFramePayload = std::numeric_limits<uint32_t>::max();

// Appends one frame to a buffer: at least one record, and at most `kMaxFramePayload` bytes.
class FrameBuilder {
 public:
  explicit FrameBuilder(Bytes& out);

  void add(const RecordRef& record, ByteView key_prefix = {}) {
    append_record(out_, record, key_prefix);
  }
  void finish();

 private:
  Bytes& out_;
  size_t start_;
};

using FrameVisitor = FunctionRef<void(std::span<const RecordRef>)>;

// Reads a piece of a log. `Corruption` if the disk does not give it back.
Result<> read_piece(const File& file, uint64_t offset, std::span<char> piece);

struct FramesRead {
  uint64_t size = 0;        // that the frames take
  bool is_cut_off = false;  // anything but zeros follows them
};

// Visits the frames of a file in order, up to the first that is cut off, empty or damaged: that is
// where a crash ended the log, and no error.
Result<FramesRead> read_frames(const File& file, FrameVisitor visit);

}  // namespace kelbrant::rivize
