// Tells a disk that is full from one that is broken, to those who only know that a store has
// failed.

#pragma once

namespace kelbrant {

// Whether a file of this process could not be written for lack of room, at any time so far.
bool has_lacked_room();

}  // namespace kelbrant
