#include "base/threads/wait_order.h"

#include "base/result.h"

namespace kelbrant {

void WaitOrder::refuse() { INVARIANT(!is_enforced, "threads wait for each other in one order"); }

}  // namespace kelbrant
