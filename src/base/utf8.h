// UTF-8. A C++ string promises no encoding, so text from outside is checked with these.

#pragma once

#include <string>
#include <string_view>

#include "base/bytes.h"

namespace kelbrant {

// Strict: no overlong forms, no surrogates, nothing above U+10FFFF.
bool is_utf8(ByteView bytes);

// The bytes as text, each ill-formed sequence replaced by U+FFFD.
std::string utf8_lossy(ByteView bytes);

// Removes the first character from a non-empty text and returns it; U+FFFD if it is ill-formed.
char32_t take_code_point(std::string_view& text);

void append_code_point(std::string& out, char32_t code_point);

}  // namespace kelbrant
