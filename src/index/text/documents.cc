#include "index/text/documents.h"

#include <functional>
#include <utility>

namespace kelbrant::index {

using storage::ElementKind;

size_t Documents::slot_of(const Uuid16& uuid, ElementKind kind) const {
  const std::vector<uint32_t>& slots = *slots_;
  const size_t mask = slots.size() - 1;
  size_t slot = std::hash<Uuid16>()(uuid) & mask;
  while (slots[slot] != kNone &&
         (pages_->uuid(slots[slot]) != uuid || kind_of(pages_->field(slots[slot])) != kind)) {
    slot = (slot + 1) & mask;
  }
  return slot;
}

std::optional<uint32_t> Documents::find(const Uuid16& uuid, ElementKind kind) const {
  if (slots_->empty()) return std::nullopt;
  const uint32_t document = (*slots_)[slot_of(uuid, kind)];
  return document == kNone ? std::nullopt : std::optional(document);
}

uint32_t Documents::add(const Uuid16& uuid, uint8_t field) {
  if (count_ + 1 > slots_->size() / 4 * 3) grow();

  uint32_t document = first_free_;
  DocumentPages& pages = pages_.edit();
  if (document != kNone) {
    first_free_ = pages.length(document);
  } else {
    document = end_++;
    if (document / DocumentPages::Page::kSize == pages.pages_.size()) pages.pages_.emplace_back();
  }
  DocumentPages::Page& page = pages.edit(document);
  const size_t at = document % DocumentPages::Page::kSize;
  page.uuids[at] = uuid;
  page.lengths[at] = 0;
  page.scopes[at] = kNoScope;
  page.fields[at] = field;

  slots_.edit()[slot_of(uuid, kind_of(field))] = document;
  ++count_;
  return document;
}

void Documents::remove(uint32_t document) {
  std::vector<uint32_t>& slots = slots_.edit();
  const size_t mask = slots.size() - 1;
  size_t gap = slot_of(pages_->uuid(document), kind_of(pages_->field(document)));
  // Moves entries into the gap that linear probing would no longer find behind it.
  for (size_t slot = (gap + 1) & mask; slots[slot] != kNone; slot = (slot + 1) & mask) {
    const size_t home = std::hash<Uuid16>()(pages_->uuid(slots[slot])) & mask;
    if (((slot - home) & mask) < ((slot - gap) & mask)) continue;
    slots[gap] = slots[slot];
    gap = slot;
  }
  slots[gap] = kNone;

  set_length(document, first_free_);
  first_free_ = document;
  --count_;
}

void Documents::grow() {
  const std::vector<uint32_t> before = std::exchange(
      slots_.edit(), std::vector<uint32_t>(std::max<size_t>(16, slots_->size() * 2), kNone));
  for (const uint32_t document : before) {
    if (document == kNone) continue;
    slots_.edit()[slot_of(pages_->uuid(document), kind_of(pages_->field(document)))] = document;
  }
}

}  // namespace kelbrant::index
