// Bytes as hexadecimal text, two digits a byte.

#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/bytes.h"

namespace kelbrant {

// Lower case.
std::string to_hex(ByteView bytes);

// Takes either case; nothing for an odd length or any other character.
std::optional<Bytes> from_hex(std::string_view text);

}  // namespace kelbrant
