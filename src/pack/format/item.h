// One node, edge, citation or piece of evidence, as its canonical encoding. Items are decoded one
// at a time, because a decoded one can take hundreds of times as much memory as its bytes.

#pragma once

#include <cstddef>
#include <cstdint>
#include <utility>
#include <variant>
#include <vector>

#include "base/bytes.h"
#include "base/result.h"
#include "wire/codec.h"
#include "wire/pb/pack.h"

namespace kelbrant::pack {

enum class ItemKind : uint8_t { kNode, kEdge, kCitation, kEvidence };

template <typename M>
constexpr ItemKind kItemKind = [] {
  if constexpr (std::is_same_v<M, pb::PackNode>) return ItemKind::kNode;
  if constexpr (std::is_same_v<M, pb::PackEdge>) return ItemKind::kEdge;
  if constexpr (std::is_same_v<M, pb::PackCitation>) return ItemKind::kCitation;
  if constexpr (std::is_same_v<M, pb::PackEvidence>) return ItemKind::kEvidence;
}();

using LogicalRecord = std::variant<pb::PackNode, pb::PackEdge>;

// Memory that stays where it is when its owner is moved, unlike that of a short string.
using Buffer = std::vector<char>;

// A view of an item's bytes, which must outlive it.
class PackItem {
 public:
  PackItem(ItemKind kind, ByteView bytes)
      : data_(bytes.data()), size_(bytes.size()), kind_(std::to_underlying(kind)) {}

  ItemKind kind() const { return static_cast<ItemKind>(kind_); }
  ByteView bytes() const { return {data_, size_}; }

  // Of an item in canonical form, which starts with the id's field.
  ByteView local_id() const { return {data_ + 2, 16}; }

  // Cannot fail: the bytes were checked before.
  template <typename M>
  M decode() const {
    INVARIANT(kItemKind<M> == kind(), "a pack item is decoded as what it is");
    auto message = wire::decode<M>(bytes());
    INVARIANT(message, "a pack item decodes again");
    return std::move(*message);
  }
  LogicalRecord decode_record() const {
    if (kind() == ItemKind::kNode) return decode<pb::PackNode>();
    return decode<pb::PackEdge>();
  }

 private:
  // Packed, because there may be millions.
  const char* data_;
  uint64_t size_ : 56;
  uint64_t kind_ : 8;
};
static_assert(sizeof(PackItem) == 16);

}  // namespace kelbrant::pack
