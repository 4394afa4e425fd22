// Tells a full disk from a broken one, for code that only knows that a store has failed.

#pragma once

namespace kelbrant {

// Whether the disk or the quota has ever been full for a write of this process (ENOSPC, EDQUOT).
bool has_lacked_room();

}  // namespace kelbrant
