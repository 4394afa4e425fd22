// Uploads, as clients stream them.

#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "authz/keys/kdoc_sealer.h"
#include "base/random.h"
#include "service/testing/test_node.h"

namespace kelbrant::service {

inline std::shared_ptr<const authz::KDocSealer> test_sealer() {
  return std::make_shared<const authz::NodeKeySealer>(Blake3Key{7});
}

inline wire::CallResult<pb::AddDocumentResponse> upload(
    const wire::Channel& channel, const std::vector<pb::AddDocumentChunk>& chunks,
    const Caller& caller = {}) {
  wire::CallOptions options;
  if (!caller.header.first.empty()) options.metadata.push_back(caller.header);
  auto stream = channel.write(pb::MemoryService::kAddDocument, options);
  for (const pb::AddDocumentChunk& chunk : chunks) {
    if (!stream.send(chunk)) break;
  }
  return stream.finish();
}

// In pieces, and unchanged by the server.
inline wire::CallResult<pb::AddDocumentResponse> upload(const wire::Channel& channel,
                                                        std::string group, std::string_view bytes,
                                                        const Caller& caller = {}) {
  constexpr size_t kPiece = 1 << 20;
  std::vector<pb::AddDocumentChunk> chunks = {pb::AddDocumentChunk::header(
      {.group_id = std::move(group), .media_class = pb::DocMediaClass::kBinary})};
  for (; !bytes.empty(); bytes.remove_prefix(std::min(bytes.size(), kPiece))) {
    chunks.push_back(pb::AddDocumentChunk::data(Bytes(bytes.substr(0, kPiece))));
  }
  return upload(channel, chunks, caller);
}

// Bytes that nobody can guess, the same for each seed.
inline Bytes unguessable(uint64_t seed, size_t size = 4096) {
  Random random(seed);
  Bytes bytes;
  while (bytes.size() < size) append_le(bytes, random.next());
  bytes.resize(size);
  return bytes;
}

}  // namespace kelbrant::service
