// What all oneofs are made of: nothing, or one arm, known by its field number. The schema compiler
// derives a class from it for each oneof, which has the typed accessors.
//
// Numbers and strings are held in place, messages on the heap. So a oneof is 40 bytes whatever its
// arms are, a record may contain itself through one, and a header need not know the arms' types.

#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <memory>
#include <new>
#include <string>
#include <type_traits>
#include <utility>

namespace kelbrant::wire {

class Oneof {
 public:
  Oneof() {}
  Oneof(const Oneof& other);
  Oneof(Oneof&& other) noexcept { take(other); }
  ~Oneof() { clear(); }

  // By value, because `other` may be a part of what this one holds.
  Oneof& operator=(Oneof other) noexcept {
    clear();
    take(other);
    return *this;
  }

  bool has_value() const { return number_ != 0; }
  explicit operator bool() const { return has_value(); }

  void clear() {
    if (storage_ == Storage::kString) std::destroy_at(&string_);
    if (storage_ == Storage::kMessage) boxed_.type->destroy(boxed_.message);
    storage_ = Storage::kInteger;
    number_ = 0;
  }

  bool operator==(const Oneof& other) const;

 protected:
  uint32_t held_number() const { return number_; }

  // The value, if the arm is the one held; otherwise null.

  template <typename T>
  T* held_scalar(uint32_t number) const {
    return number_ == number ? std::launder(reinterpret_cast<T*>(const_cast<std::byte*>(bits_)))
                             : nullptr;
  }
  std::string* held_string(uint32_t number) const {
    return number_ == number ? const_cast<std::string*>(&string_) : nullptr;
  }
  template <typename T>
  T* held_message(uint32_t number) const {
    return number_ == number ? static_cast<T*>(boxed_.message) : nullptr;
  }

  // The value, after switching to the arm's default if another arm was held.

  template <typename T>
  T& hold_scalar(uint32_t number) {
    if (number_ != number) {
      switch_to(number, std::is_same_v<T, double>  ? Storage::kDouble
                        : std::is_same_v<T, float> ? Storage::kFloat
                                                   : Storage::kInteger);
      std::memset(bits_, 0, sizeof bits_);
      new (bits_) T();
    }
    return *held_scalar<T>(number);
  }
  std::string& hold_string(uint32_t number) {
    if (number_ != number) {
      switch_to(number, Storage::kString);
      std::construct_at(&string_);
    }
    return string_;
  }
  template <typename T>
  T& hold_message(uint32_t number) {
    if (number_ != number) {
      const Boxed boxed{new T, &kBoxedType<T>};
      switch_to(number, Storage::kMessage);
      boxed_ = boxed;
    }
    return *held_message<T>(number);
  }

 private:
  enum class Storage : uint8_t { kInteger, kFloat, kDouble, kString, kMessage };

  struct BoxedType {
    void* (*copy)(const void*);
    void (*destroy)(void*);
    bool (*equal)(const void*, const void*);
  };
  struct Boxed {
    void* message;
    const BoxedType* type;
  };

  template <typename T>
  static constexpr BoxedType kBoxedType{
      [](const void* from) -> void* { return new T(*static_cast<const T*>(from)); },
      [](void* message) { delete static_cast<T*>(message); },
      [](const void* a, const void* b) {
        return *static_cast<const T*>(a) == *static_cast<const T*>(b);
      }};

  void switch_to(uint32_t number, Storage storage) {
    clear();
    number_ = number;
    storage_ = storage;
  }

  // This one holds nothing; `other` holds nothing afterwards.
  void take(Oneof& other) {
    number_ = std::exchange(other.number_, 0);
    storage_ = std::exchange(other.storage_, Storage::kInteger);
    if (storage_ == Storage::kString) {
      std::construct_at(&string_, std::move(other.string_));
      std::destroy_at(&other.string_);
    } else {
      std::memcpy(bits_, other.bits_, sizeof bits_);
    }
  }

  union {
    std::byte bits_[sizeof(Boxed)] = {};
    std::string string_;
    Boxed boxed_;
  };
  uint32_t number_ = 0;
  Storage storage_ = Storage::kInteger;
};

}  // namespace kelbrant::wire
