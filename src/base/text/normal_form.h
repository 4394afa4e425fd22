// Unicode's normalization forms. In form C, a letter and its accent are one character if there is
// one, and combining marks have a fixed order. Most text is in this form, but not all file names
// are.
//
// All functions take about linear time for any text. ICU alone takes quadratic time for a long run
// of combining marks, with which a client could keep the server busy.

#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace kelbrant {

// C composes and D decomposes. The forms with a K also replace characters by plainer ones that mean
// the same, such as a ligature by its letters.
enum class NormalForm : uint8_t { kC, kD, kKC, kKD };

// Each ill-formed sequence becomes U+FFFD.
std::string to_normal_form(std::string_view text, NormalForm form);

inline std::string to_nfc(std::string_view text) { return to_normal_form(text, NormalForm::kC); }

// False for what is no UTF-8.
bool is_nfc(std::string_view text);

}  // namespace kelbrant
