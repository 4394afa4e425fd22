#include "pack/format/payload.h"

#include <string_view>

#include "base/varint.h"
#include "pack/format/wire_fields.h"

namespace kelbrant::pack {
namespace {

using enum PackError::Kind;

// Tags of the length-delimited fields 1 and 2.
constexpr char kFirstField = 0x0a;
constexpr char kSecondField = 0x12;

// Field 127, `batch_format`: 1. No item has such a field, so a batch is never taken for one.
constexpr std::string_view kBatchEnd("\xf8\x07\x01", 3);
constexpr uint32_t kBatchFormatField = 127;
constexpr uint64_t kBatchFormat = 1;

uint64_t field_size(uint64_t content) { return 1 + varint_size(content) + content; }

bool is_record(ItemKind kind) { return kind == ItemKind::kNode || kind == ItemKind::kEdge; }

// A record in a batch stands in a field of its own, which tells nodes from edges.
uint64_t entry_size(const PackItem& item) {
  const uint64_t size = item.bytes().size();
  return is_record(item.kind()) ? field_size(size) : size;
}

template <typename M>
Result<> check_item(std::string_view name, ByteView bytes, Bytes& scratch) {
  TRY(decode_canonical<M>(name, bytes, scratch));
  return {};
}

// `batch` names the envelope of an item that is not alone.
Result<> check_item(const PackItem& item, std::string_view batch, Bytes& scratch) {
  const auto name = [&](std::string_view own) { return batch.empty() ? own : batch; };
  switch (item.kind()) {
    case ItemKind::kNode:
      return check_item<pb::PackNode>(name("node"), item.bytes(), scratch);
    case ItemKind::kEdge:
      return check_item<pb::PackEdge>(name("edge"), item.bytes(), scratch);
    case ItemKind::kCitation:
      return check_item<pb::PackCitation>(name("citation"), item.bytes(), scratch);
    case ItemKind::kEvidence:
      return check_item<pb::PackEvidence>(name("evidence"), item.bytes(), scratch);
  }
  return {};
}

ItemKind bare_kind(const pb::PackFrameDescriptor& frame) {
  if (frame.kind == pb::PackFrameKind::kCitations) return ItemKind::kCitation;
  if (frame.kind == pb::PackFrameKind::kEvidence) return ItemKind::kEvidence;
  return frame.record_kind == pb::PackRecordKind::kEdge ? ItemKind::kEdge : ItemKind::kNode;
}

std::string_view batch_name(pb::PackFrameKind kind) {
  if (kind == pb::PackFrameKind::kCitations) return "citation_batch";
  return kind == pb::PackFrameKind::kEvidence ? "evidence_batch" : "record_batch";
}

// The node or edge in an entry of a record batch.
Result<PackItem> unwrap(const pb::PackFrameDescriptor& frame, uint64_t index, ByteView entry) {
  std::optional<PackItem> item;
  WireFields fields(entry);
  while (fields.next()) {
    if (fields.has_content(1)) item.emplace(ItemKind::kNode, fields.content());
    if (fields.has_content(2)) item.emplace(ItemKind::kEdge, fields.content());
  }
  TRY(fields.check());
  if (!item) return refuse<kEmptyBatchEntry>(frame.ordinal, index);
  // An entry of just this size has nothing else in it.
  if (entry.size() != entry_size(*item)) return refuse<kNonCanonicalWire>("record_batch");
  return *item;
}

}  // namespace

uint64_t payload_size(std::span<const PackItem> items) {
  if (items.size() == 1) return items.front().bytes().size();
  uint64_t size = kBatchEnd.size();
  for (const PackItem& item : items) size += field_size(entry_size(item));
  return size;
}

void append_payload(std::span<const PackItem> items, Bytes& out) {
  if (items.size() == 1) {
    out += items.front().bytes();
    return;
  }
  for (const PackItem& item : items) {
    out += kFirstField;
    append_varint(out, entry_size(item));
    if (is_record(item.kind())) {
      out += item.kind() == ItemKind::kNode ? kFirstField : kSecondField;
      append_varint(out, item.bytes().size());
    }
    out += item.bytes();
  }
  out += kBatchEnd;
}

Result<std::vector<PackItem>> split_payload(const pb::PackFrameDescriptor& frame, ByteView payload,
                                            QuotaScan& quotas) {
  std::vector<PackItem> items;
  Bytes scratch;
  if (frame.record_count == 1) {
    items.emplace_back(bare_kind(frame), payload);
    TRY(quotas.add(items.front().kind(), payload));
    TRY(check_item(items.front(), {}, scratch));
    return items;
  }

  const std::string_view name = batch_name(frame.kind);
  // Each item takes at least its tag and its length.
  items.reserve(std::min<uint64_t>(frame.record_count, payload.size() / 2));
  uint64_t count = 0, format = 0;
  WireFields fields(payload);
  while (fields.next()) {
    if (fields.has_content(1)) {
      if (++count > frame.record_count) continue;
      const PackItem item = frame.kind == pb::PackFrameKind::kRecords
                                ? TRY(unwrap(frame, count - 1, fields.content()))
                                : PackItem(bare_kind(frame), fields.content());
      TRY(quotas.add(item.kind(), item.bytes()));
      items.push_back(item);
    } else if (fields.number() == kBatchFormatField && !fields.has_content()) {
      format = fields.value();
    }
  }
  TRY(fields.check());
  if (count != frame.record_count) {
    return refuse<kBatchCountMismatch>(frame.ordinal, frame.record_count, count);
  }
  if (format != kBatchFormat) {
    return refuse<kUnsupportedBatchFormat>(frame.ordinal, static_cast<uint32_t>(format));
  }
  // The entries are contiguous. If their total size is the smallest, each has its shortest form.
  const char* const end = items.back().bytes().data() + items.back().bytes().size();
  if (payload_size(items) != payload.size() ||
      ByteView(end, payload.data() + payload.size() - end) != kBatchEnd) {
    return refuse<kNonCanonicalWire>(name);
  }
  for (const PackItem& item : items) TRY(check_item(item, name, scratch));
  return items;
}

}  // namespace kelbrant::pack
