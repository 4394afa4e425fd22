// Unicode's normalization form C: a letter and its accent are one character if there is one, and
// combining marks have a fixed order. Most text is in this form, but not all file names are.
//
// Both functions take about linear time for any text. ICU alone takes quadratic time for a long run
// of combining marks, with which a client could keep the server busy.

#pragma once

#include <string>
#include <string_view>

namespace kelbrant {

// False for what is no UTF-8.
bool is_nfc(std::string_view text);

// Each ill-formed sequence becomes U+FFFD.
std::string to_nfc(std::string_view text);

}  // namespace kelbrant
