// What a frame holds: one item as it is, or several in a batch envelope.

#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "base/bytes.h"
#include "pack/format/item.h"
#include "pack/format/limits.h"
#include "pack/format/pack_error.h"
#include "pack/format/quota_scan.h"
#include "wire/pb/pack.h"

namespace kelbrant::pack {

// A frame as it was read. Each of its items decodes, and encodes to the same bytes again.
struct DecodedFrame {
  uint64_t ordinal = 0;
  pb::PackFrameKind kind = pb::PackFrameKind::kUnspecified;
  std::vector<PackItem> items;                     // in `payload`
  std::optional<pb::PackAttestation> attestation;  // in place of items
  Buffer payload;
};

// The items are of one kind, but nodes and edges may be mixed.
uint64_t payload_size(std::span<const PackItem> items);
void append_payload(std::span<const PackItem> items, Bytes& out);

// Splits the payload of the frame with this descriptor into its items.
Result<std::vector<PackItem>> split_payload(const pb::PackFrameDescriptor& frame, ByteView payload,
                                            QuotaScan& quotas);

// Decodes a message whose bytes must be what it encodes to. `scratch` is overwritten.
template <wire::Message M>
Result<M> decode_canonical(std::string_view name, ByteView bytes, Bytes& scratch) {
  auto message = wire::decode<M>(bytes);
  if (!message) return refuse<PackError::kProtobufDecode>(name, message.error().message());
  scratch.clear();
  wire::encode(*message, scratch);
  if (scratch != bytes) return refuse<PackError::kNonCanonicalWire>(name);
  return std::move(*message);
}

}  // namespace kelbrant::pack
