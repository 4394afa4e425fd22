// Which command a caller needs for which method. The table in method_commands.cc is the only place
// that says so.

#pragma once

#include <string_view>

#include "authz/keys/did.h"
#include "authz/proofs/command.h"
#include "authz/proofs/verified_invocation.h"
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

// Whether the command is a right over the whole cluster. Its subject is the group with the number
// 0, so that no grant for a group can contain it.
bool concerns_cluster(const Command& command);

// Whether rights over this subject, pinned to these packs, are good for the method at all.
edge::Result<> check_reach(const RequiredCommand& required, const KelbrantDid& subject,
                           const PinnedPacks& packs);

// The refusal of a call whose command is not enough.
edge::Status not_authorized(const Command& invoked, std::string_view required);

}  // namespace kelbrant::authz
