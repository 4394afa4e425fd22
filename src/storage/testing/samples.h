// Identifiers for tests, and how GoogleTest prints the types of storage/.

#pragma once

#include <cstdint>
#include <ostream>

#include "base/text/hex.h"
#include "storage/families.h"
#include "storage/ids.h"
#include "storage/key.h"
#include "storage/value.h"

namespace kelbrant::storage {

// Sixteen times the byte.
inline Uuid16 filled_uuid(uint8_t byte) {
  Uuid16 uuid;
  uuid.bytes.fill(byte);
  return uuid;
}

// Ends in the number, so that these sort as their numbers do.
inline Uuid16 numbered_uuid(uint64_t number) {
  Uuid16 uuid;
  store_be(&uuid.bytes[8], number);
  return uuid;
}

inline void PrintTo(const Uuid16& uuid, std::ostream* out) { *out << to_hex(uuid.view()); }
inline void PrintTo(const Key& key, std::ostream* out) { *out << to_hex(key); }
inline void PrintTo(const Value& value, std::ostream* out) { *out << value.debug_text(); }
inline void PrintTo(Cf family, std::ostream* out) { *out << family_name(family); }

}  // namespace kelbrant::storage
