// Makes writes idempotent: a caller that got no answer may repeat its request. Within a day the
// request is executed only once. A repetition gets the stored answer, also from another leader,
// since the answer is committed together with the changes.

#pragma once

#include <functional>
#include <string>

#include "base/bytes.h"

namespace kelbrant::exec {

struct ExecOutcome;

struct Request {
  // Chosen by the caller. Empty: the request will not be repeated.
  Bytes id = {};
  std::string group_id = {};  // that the request is about
  // Identifies the content of the request. The same id with another digest is an error.
  Bytes digest = {};
  // Encodes the answer for storage; empty if it is too long to be stored.
  std::function<Bytes(const ExecOutcome& answer)> encode = {};
};

}  // namespace kelbrant::exec
