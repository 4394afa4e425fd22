// Limits how many calls wait for a model at once: each blocks a thread of the port, and other calls
// need some too.

#pragma once

#include "base/threads/slots.h"

namespace kelbrant::service {

class CallSlots : public Slots {
 public:
  CallSlots() : Slots(64) {}
};

}  // namespace kelbrant::service
