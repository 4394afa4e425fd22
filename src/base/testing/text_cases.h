// Tests as plain text: an input and the output expected of it, over and over.
//
// In a `.txt` file a line of dashes stands between the two, and a blank line ends the case. Lines
// in front of an input that begin with "#" are comments.
//
//   # The uuid needs no filter.
//   MATCH (n {uuid: $u}) RETURN n
//   ----
//   UuidSeek n
//
// In a `.md` file, and so in the documentation, each case is a fenced block marked `cypher` and the
// fenced block without a mark that follows it.
//
// With KELBRANT_REWRITE_CASES set, the files are rewritten with the outputs of the day: read the
// diff.

#pragma once

#include <string>
#include <string_view>

#include "base/function_ref.h"

namespace kelbrant {

// Gives every input of the file to `answer` and expects its output. The path starts at the root of
// the source tree.
void check_text_cases(std::string_view path,
                      FunctionRef<std::string(std::string_view input)> answer);

// Breaks a debug text, such as `Limit { input: Scan { var: "n" }, count: 5 }`, at its brackets into
// indented lines, as far as it takes to keep them short.
std::string wrap_debug_text(std::string_view text);

}  // namespace kelbrant
