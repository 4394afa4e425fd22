// Base64 with the standard alphabet (RFC 4648, section 4).

#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/bytes.h"

namespace kelbrant {

std::string to_base64(ByteView bytes);
std::string to_base64_unpadded(ByteView bytes);

// Takes text with its padding or without; nothing for anything else, white space included.
std::optional<Bytes> from_base64(std::string_view text);

}  // namespace kelbrant
