// The files and directories of a `FaultFileSystem`, each in two states: as its users see it, and as
// the last sync left it on the medium. The file system's mutex guards them.

#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "base/bytes.h"
#include "base/random.h"
#include "base/testing/fault_file_system.h"

namespace kelbrant {

// A file's bytes. Pages never change once written, so copies share them, also between threads.
class PagedBytes {
 public:
  uint64_t size() const { return size_; }
  size_t read(uint64_t offset, std::span<char> buffer) const;
  void write(uint64_t offset, ByteView bytes);
  void resize(uint64_t size);

  // Takes from `synced` each page that has not been written since `given_up` was copied.
  void revert_unchanged(const PagedBytes& given_up, const PagedBytes& synced);

  // A length between the two, and each page from one or the other.
  static PagedBytes mix(const PagedBytes& synced, const PagedBytes& current, Random& random);

 private:
  static constexpr size_t kPageSize = 4096;
  using Page = std::array<char, kPageSize>;

  std::shared_ptr<Page> copy_of_page(size_t index) const;

  // Null stands for zeros. What the last page holds beyond `size_` is zeros too.
  std::vector<std::shared_ptr<const Page>> pages_;
  uint64_t size_ = 0;
};

struct MemoryNode {
  using Entries = std::map<std::string, std::shared_ptr<MemoryNode>>;

  // One step in a directory, which a power cut keeps or loses whole. An empty name is none.
  struct NameChange {
    std::string removed;
    std::string added;
    std::shared_ptr<MemoryNode> node;
  };

  bool is_directory = false;
  int64_t modified_ns = 0;

  // Counts the changes, so that a slow sync can tell which of them it covers.
  uint64_t version = 0;
  uint64_t synced_version = 0;

  // Of a file.
  PagedBytes content;
  PagedBytes synced_content;
  PagedBytes given_up;  // the content when a sync last failed
  int lock_holders = 0;
  bool locked_exclusively = false;

  // Of a directory.
  Entries entries;
  Entries synced_entries;
  std::vector<NameChange> unsynced_changes;

  void change_names(NameChange change);
  void sync_names(uint64_t up_to_version);

  // The sum of the lengths of all files at or under this node.
  uint64_t total_size() const;
};

std::shared_ptr<MemoryNode> tree_after_kill(const MemoryNode& root);
std::shared_ptr<MemoryNode> tree_after_power_cut(const MemoryNode& root, PowerLoss loss,
                                                 Random& random);

}  // namespace kelbrant
