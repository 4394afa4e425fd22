// Which command a caller needs for which method. The table in method_commands.cc is the only place
// that says so.

#pragma once

#include <string_view>

#include "authz/proofs/command.h"
#include "edge/status.h"

namespace kelbrant::authz {

struct RequiredCommand {
  // Whether an invocation of this command may call the method.
  bool admits(const Command& invoked) const {
    return is_exact ? invoked == command : invoked.starts_with(command);
  }

  Command command;

  // Whether commands below this one are not enough: nobody who may only clear the logs shall wipe
  // the cluster.
  bool is_exact = false;
};

// Of the path of a call, such as "/kelbrant.v1.QueryService/Search"; it lives as long as the
// process. Null for methods that need none.
const RequiredCommand* command_for_method(std::string_view path);

// The refusal of a call whose command is not enough.
edge::Status not_authorized(const Command& invoked, std::string_view required);

}  // namespace kelbrant::authz
