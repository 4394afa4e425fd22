#include "pack/stamps.h"

#include <algorithm>

#include "base/text/hex.h"

namespace kelbrant::pack {

std::optional<Id16> installed_local_id(const Attributes& attributes, ByteView uuid,
                                       ByteView pack_cid) {
  const auto bytes_at = [&](std::string_view key) -> std::optional<Bytes> {
    const std::string* text = text_at(attributes, key);
    return text ? from_hex(*text) : std::nullopt;
  };
  const auto local_id = bytes_at(stamps::kLocalId);
  if (bytes_at(stamps::kPackCid) != pack_cid || !local_id || local_id->size() != sizeof(Id16) ||
      uuid != as_view(installed_uuid(pack_cid, *local_id))) {
    return std::nullopt;
  }
  Id16 id;
  std::ranges::copy(*local_id, id.begin());
  return id;
}

}  // namespace kelbrant::pack
