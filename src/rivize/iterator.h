// An ordered cursor over one column family as one transaction sees it. It starts on no key. When it
// stops being valid it has either reached the end or failed, and only `status` tells which:
//
//   for (it.seek_to_first(); it.valid(); it.next()) use(it.key(), it.value());
//   TRY(it.status());

#pragma once

#include <cstdint>
#include <memory>

#include "base/bytes.h"
#include "rivize/error.h"

namespace kelbrant::rivize {

// One end of a range of keys. The iterator keeps its own copy of the key.
struct Bound {
  enum class Kind : uint8_t { kUnbounded, kIncluded, kExcluded };

  static Bound included(ByteView key) { return {Kind::kIncluded, key}; }
  static Bound excluded(ByteView key) { return {Kind::kExcluded, key}; }

  Kind kind = Kind::kUnbounded;
  ByteView key;
};

class Iterator {
 public:
  class Impl;
  explicit Iterator(std::unique_ptr<Impl> impl);
  Iterator(Iterator&&) noexcept;
  Iterator& operator=(Iterator&&) noexcept;
  ~Iterator();

  // For a walk that needs only keys: from the next move on every value is empty, and none is
  // fetched from a value log.
  void skip_values();

  // To the first key at or after the target, or the last one at or before it.
  void seek(ByteView target);
  void seek_for_prev(ByteView target);

  // To the first or last key within the bounds.
  void seek_to_first();
  void seek_to_last();

  void next();
  void prev();

  bool valid() const;

  // The views hold until the iterator moves.
  ByteView key() const;
  ByteView value() const;

  // A failure stays: no later seek makes the iterator valid again.
  Result<> status() const;

 private:
  std::unique_ptr<Impl> impl_;
};

}  // namespace kelbrant::rivize
