// The files that hold the secret half of a key: its seed, as 32 bytes or 64 hexadecimal digits.

#pragma once

#include <cstdint>
#include <string>

#include "authz/keys/ed25519.h"
#include "base/result.h"
#include "base/secret.h"

namespace kelbrant::authz {

using Seed = Secret<32>;
using SeedDigits = Secret<64>;

// Callers turn this into an error text of their own.
struct KeyFileError {
  enum class Kind : uint8_t { kUnreadable, kNoText, kWrongSize, kNoDigits };

  Kind kind;
  std::string io_reason;  // if it is unreadable
  uint64_t size = 0;      // of the file
};

// Wipes its own copies of the seed from memory. White space around the digits is allowed.
Result<Ed25519SigningKey, KeyFileError> read_key_file(const std::string& path);

// Writes the seed as lower-case hexadecimal digits.
void write_digits(const Seed& seed, SeedDigits& digits);

}  // namespace kelbrant::authz
