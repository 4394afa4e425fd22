#include "rivize/table/btree_index.h"

#include <algorithm>
#include <utility>
#include <vector>

namespace kelbrant::rivize {
namespace {

constexpr size_t kFanout = 256;
// No file has room for half as many levels.
constexpr int kMostLevels = 16;

// The first byte of a node.
constexpr char kInnerNode = 0x00;
constexpr char kLeafNode = 0x01;

struct Child {
  ByteView last_key;
  Extent node;
};

template <typename T>
std::span<const T> take_children(std::span<const T>& rest) {
  const auto taken = rest.first(std::min(rest.size(), kFanout));
  rest = rest.subspan(taken.size());
  return taken;
}

class Walk {
 public:
  Walk(Extent root, FunctionRef<Result<Bytes>(Extent)> read_block,
       FunctionRef<Result<>(ByteReader&)> visit)
      : unread_(root.end()), read_block_(read_block), visit_(visit) {}

  Result<> go(Extent node, int level = 0) {
    // In all, no more is read than the file holds up to the root.
    if (level == kMostLevels || node.size > unread_) return corrupt_table();
    unread_ -= node.size;
    const Bytes body = TRY(read_block_(node));
    ByteReader in(body);
    const auto type = in.fixed<char>();
    if (level == 0) in.sized();  // the smallest key
    if (type == kLeafNode) return visit_(in);

    for (uint64_t count = in.varint(); count > 0; --count) {
      in.sized();  // the child's last key
      const Extent child{in.varint(), in.varint()};
      if (!in.ok() || !child.ends_by(node.offset)) return corrupt_table();
      TRY(go(child, level + 1));
    }
    return in.ok() ? Result<>() : corrupt_table();
  }

 private:
  uint64_t unread_;
  FunctionRef<Result<Bytes>(Extent)> read_block_;
  FunctionRef<Result<>(ByteReader&)> visit_;
};

}  // namespace

Result<Extent> write_btree_index(ByteView smallest_key, std::span<const IndexEntry> entries,
                                 FunctionRef<Result<Extent>(ByteView)> write_block) {
  std::vector<Child> level;
  do {
    const auto leaf = take_children(entries);
    Bytes body(1, kLeafNode);
    append_index_entries(body, leaf);
    level.push_back({leaf.empty() ? ByteView() : leaf.back().separator, TRY(write_block(body))});
  } while (!entries.empty());

  while (true) {
    const std::vector<Child> below = std::exchange(level, {});
    for (std::span<const Child> rest = below; !rest.empty();) {
      const auto children = take_children(rest);
      Bytes body(1, kInnerNode);
      if (below.size() <= kFanout) append_sized(body, smallest_key);  // this is the root
      append_varint(body, children.size());
      for (const auto& [last_key, node] : children) {
        append_sized(body, last_key);
        append_varint(body, node.offset);
        append_varint(body, node.size);
      }
      level.push_back({children.back().last_key, TRY(write_block(body))});
    }
    if (level.size() == 1) return level.front().node;
  }
}

Result<> read_btree_index(Extent root, FunctionRef<Result<Bytes>(Extent)> read_block,
                          FunctionRef<Result<>(ByteReader&)> visit) {
  return Walk(root, read_block, visit).go(root);
}

}  // namespace kelbrant::rivize
