#include "raft/applier.h"

#include <cstdint>

namespace kelbrant::raft {
namespace {

constexpr uint64_t kLargestImageInMemory = uint64_t{4} << 30;

IoResult<> write_file(FileSystem& files, const std::string& path, ByteView content) {
  const auto file = TRY(files.open(path, OpenMode::kReplace));
  TRY(file->write_at(0, content));
  return file->close();
}

}  // namespace

Outcome<RaftApplier::WriteImage> SmallApplier::open_snapshot() {
  return [image = TRY(snapshot()), this](const std::string& path) {
    return in_context("write snapshot image", write_file(files_, path, image));
  };
}

Outcome<> SmallApplier::restore_from_file(const std::string& path) {
  const Bytes image = TRY(
      in_context("read staged snapshot " + path, files_.read_file(path, kLargestImageInMemory)));
  return restore(image);
}

}  // namespace kelbrant::raft
