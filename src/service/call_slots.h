// For calls that wait for a model: each blocks a thread of the port meanwhile, and the other calls
// need some too.

#pragma once

#include "base/threads/slots.h"

namespace kelbrant::service {

class CallSlots : public Slots {
 public:
  CallSlots() : Slots(64) {}
};

}  // namespace kelbrant::service
