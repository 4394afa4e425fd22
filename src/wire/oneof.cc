#include "wire/oneof.h"

namespace kelbrant::wire {

Oneof::Oneof(const Oneof& other) : number_(other.number_), storage_(other.storage_) {
  if (storage_ == Storage::kString) {
    std::construct_at(&string_, other.string_);
  } else if (storage_ == Storage::kMessage) {
    boxed_ = Boxed{other.boxed_.type->copy(other.boxed_.message), other.boxed_.type};
  } else {
    std::memcpy(bits_, other.bits_, sizeof bits_);
  }
}

bool Oneof::operator==(const Oneof& other) const {
  if (number_ != other.number_) return false;
  if (number_ == 0) return true;
  switch (storage_) {
    case Storage::kInteger:
      return std::memcmp(bits_, other.bits_, sizeof bits_) == 0;
    case Storage::kFloat:
      return *held_scalar<float>(number_) == *other.held_scalar<float>(number_);
    case Storage::kDouble:
      return *held_scalar<double>(number_) == *other.held_scalar<double>(number_);
    case Storage::kString:
      return string_ == other.string_;
    case Storage::kMessage:
      return boxed_.type->equal(boxed_.message, other.boxed_.message);
  }
  std::unreachable();
}

}  // namespace kelbrant::wire
