// Runs scripts of test cases on an engine and shows their answers as text.

#pragma once

#include <string>
#include <string_view>

#include "exec/engine.h"

namespace kelbrant::exec {

// Each line is a script; one that begins with blanks goes on with the line before it. The answer is
// what all of them say, in order: the table of a RETURN, an error, or for a script that only writes
// what it did. The parameters $a to $z are uuids.
std::string answers(Engine& engine, std::string_view scripts, const ScriptOptions& options = {});

}  // namespace kelbrant::exec
