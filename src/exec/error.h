// The fixed texts of why a Cypher statement or a search could not run. Clients see them. What only
// one place can find wrong has its text there.

#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/result.h"

namespace kelbrant::exec {

Error type_error(std::string_view what);
Error value_too_large();
Error unsupported(std::string_view what);
Error unbound_variable(std::string_view name);
Error integer_overflow();
Error invalid_uuid(std::string_view text);
Error outside_scope();
Error too_many_names();
// The caller no longer waits for the answer.
Error abandoned();
// By writers that have overtaken the script, or another caller, again and again (write_gate.h).
Error changed_meanwhile();
Error always_overtaken();
// Of a script or search that reads for long.
Error reads_too_long();
Error model_failed(std::string_view what);
Error invalid_recipe(std::string why);

// "leader is node 2 at http://…"; without an address, that no leader is known.
std::string name_leader(uint64_t leader, std::string_view address);

// This node does not lead the shard, and has done nothing. Node 0 at no address says that no leader
// is known.
Error not_leader(uint64_t leader, std::string_view address);

}  // namespace kelbrant::exec
