#include "rivize/log/frame.h"

#include <algorithm>
#include <vector>

#include "base/hash/hash.h"

namespace kelbrant::rivize {
namespace {

constexpr size_t kHeaderSize = 8;
constexpr uint64_t kReadAhead = 1 << 20;

// Hands out consecutive pieces of a file.
class FileReader {
 public:
  FileReader(const File& file, uint64_t size) : file_(file), unread_(size) {}

  uint64_t remaining() const { return buffer_.size() - taken_ + unread_; }

  // At most `remaining` bytes. The view holds until the next call.
  Result<ByteView> take(size_t size) {
    if (const size_t buffered = buffer_.size() - taken_; buffered < size) {
      const uint64_t more = std::min(std::max<uint64_t>(size - buffered, kReadAhead), unread_);
      buffer_.erase(0, taken_);
      buffer_.resize(buffered + more);
      taken_ = 0;
      TRY(read_piece(file_, offset_, std::span(buffer_).subspan(buffered)));
      offset_ += more;
      unread_ -= more;
    }
    taken_ += size;
    return ByteView(buffer_).substr(taken_ - size, size);
  }

 private:
  const File& file_;
  uint64_t offset_ = 0;
  uint64_t unread_;
  Bytes buffer_;
  size_t taken_ = 0;
};

bool has_content(ByteView bytes) { return bytes.find_first_not_of('\0') != ByteView::npos; }

bool decode_payload(ByteView payload, std::vector<RecordRef>& records) {
  records.clear();
  const char* const end = payload.data() + payload.size();
  for (const char* at = payload.data(); at != end;) {
    Entry entry;
    at = decode_entry(at, end, entry);
    if (at == nullptr || entry.spilled) return false;
    records.push_back(entry);
  }
  return true;
}

}  // namespace

FrameBuilder::FrameBuilder(Bytes& out) : out_(out), start_(out.size()) {
  out_.append(kHeaderSize, '\0');
}

void FrameBuilder::finish() {
  const ByteView payload = ByteView(out_).substr(start_ + kHeaderSize);
  store_le(&out_[start_], static_cast<uint32_t>(payload.size()));
  store_le(&out_[start_ + 4], crc32(payload));
}

Result<> read_piece(const File& file, uint64_t offset, std::span<char> piece) {
  if (const IoResult<> done = file.read_exact_at(offset, piece); !done) {
    return fail(Error(Error::Kind::kCorruption, done.error().message()));
  }
  return {};
}

Result<FramesRead> read_frames(const File& file, FrameVisitor visit) {
  FileReader reader(file, TRY(file.size()));
  std::vector<RecordRef> records;
  FramesRead frames;
  while (reader.remaining() >= kHeaderSize) {
    const ByteView header = TRY(reader.take(kHeaderSize));
    frames.is_cut_off = has_content(header);
    const auto size = load_le<uint32_t>(header.data());
    const auto checksum = load_le<uint32_t>(header.data() + 4);
    // Size 0 ends the log: else a lost page, which reads as zeros, would pass for empty frames.
    if (size == 0 || size > reader.remaining()) break;
    const ByteView payload = TRY(reader.take(size));
    if (crc32(payload) != checksum || !decode_payload(payload, records)) break;
    visit(records);
    frames.size += kHeaderSize + size;
    frames.is_cut_off = false;
  }
  while (!frames.is_cut_off && reader.remaining() > 0) {
    frames.is_cut_off = has_content(TRY(reader.take(std::min(reader.remaining(), kReadAhead))));
  }
  return frames;
}

}  // namespace kelbrant::rivize
