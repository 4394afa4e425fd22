// The command that each RPC method requires of its caller's invocation. The table in
// method_commands.cc is the only place that says so.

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

  // Whether only this very command is enough, and none below it. Otherwise the right to clear the
  // logs, "/admin/logs", would allow to wipe the cluster, which requires "/admin".
  bool is_exact = false;
};

// `path` is that of a call, such as "/kelbrant.v1.QueryService/Search". Null for methods that need
// no command. The result lives as long as the process.
const RequiredCommand* command_for_method(std::string_view path);

// Whether the command acts on the whole cluster. The subject of such an invocation is group 0,
// which is no real group, so that no grant for a group covers it.
bool concerns_cluster(const Command& command);

// Refuses a cluster-wide method if the subject is a single group or document, and rights that are
// pinned to packs for a method that is not about packs.
edge::Result<> check_reach(const RequiredCommand& required, const KelbrantDid& subject,
                           const PinnedPacks& packs);

// The refusal of a call whose command is not enough.
edge::Status not_authorized(const Command& invoked, std::string_view required);

}  // namespace kelbrant::authz
