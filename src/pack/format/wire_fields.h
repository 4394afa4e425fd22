// Steps through the fields of an encoded message without decoding it, in time linear in its size
// and without taking memory. It accepts every form of a field that a decoder could read.

#pragma once

#include <cstdint>
#include <string_view>

#include "base/bytes.h"
#include "base/varint.h"
#include "pack/format/pack_error.h"

namespace kelbrant::pack {

class WireFields {
 public:
  explicit WireFields(ByteView message)
      : at_(message.data()), end_(message.data() + message.size()) {}

  // False at the end and at a fault; `check` tells which.
  //
  //   WireFields fields(message);
  //   while (fields.next()) { ... }
  //   TRY(fields.check());
  bool next();

  Result<> check() const {
    if (fault_) [[unlikely]]
      return refuse<PackError::kProtobufDecode>("protobuf", fault_);
    return {};
  }

  uint32_t number() const { return number_; }

  // Whether the field is length-delimited: a text, bytes or a message, which is then in `content`.
  bool has_content() const { return has_content_; }
  bool has_content(uint32_t number) const { return has_content_ && number_ == number; }
  ByteView content() const { return content_; }

  // Of a varint.
  uint64_t value() const { return value_; }

 private:
  bool fail_with(const char* fault) {
    fault_ = fault;
    return false;
  }
  bool read(uint64_t& value);

  const char* at_;
  const char* const end_;
  const char* fault_ = nullptr;
  uint32_t number_ = 0;
  bool has_content_ = false;
  ByteView content_;
  uint64_t value_ = 0;
};

}  // namespace kelbrant::pack
