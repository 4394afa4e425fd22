// A request to write that its caller may repeat without knowing whether it was carried out. Within
// a day it is carried out once, and a repetition is answered like the first call, also by another
// leader: the answer is committed together with the changes.

#pragma once

#include <functional>
#include <string>

#include "base/bytes.h"

namespace kelbrant::exec {

struct ExecOutcome;

struct Request {
  // Chosen by the caller. Empty: it is not going to be repeated.
  Bytes id = {};
  std::string group_id = {};  // that it is about
  // Of what is asked. The id is refused to whoever asks something else.
  Bytes digest = {};
  // Gives the answer the form in which it is kept. Empty: it is too long for that.
  std::function<Bytes(const ExecOutcome& answer)> encode = {};
};

}  // namespace kelbrant::exec
