// Unicode's normalization form C: an accent and its letter are one character where there is one,
// and marks have one order. Most systems write text so, but some write names of files otherwise.
//
// Both take about linear time, whatever the text. ICU alone takes quadratic time for a long run of
// combining marks, which strangers may send.

#pragma once

#include <string>
#include <string_view>

namespace kelbrant {

// False for what is no UTF-8.
bool is_nfc(std::string_view text);

// Each ill-formed sequence becomes U+FFFD.
std::string to_nfc(std::string_view text);

}  // namespace kelbrant
