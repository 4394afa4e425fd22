// Takes out of a client's HTTP/2 input the resets of streams that it never opened.
//
// The stock gRPC client sends one when a call is cancelled before its headers have left. By the
// letter that is an error of the whole connection, and nghttp2 would end every other call on it.

#pragma once

#include <cstddef>
#include <cstdint>

#include "base/bytes.h"
#include "base/function_ref.h"

namespace kelbrant::edge {

class ResetFilter {
 public:
  // The frames begin after this many bytes.
  explicit ResetFilter(size_t preface_size) : left_of_frame_(preface_size) {}

  // Passes on the input, in order and in as few pieces as it can. It may be cut anywhere.
  void feed(ByteView input, FunctionRef<void(ByteView)> pass);

 private:
  void begin_frame(ByteView header);

  Bytes partial_header_;
  size_t left_of_frame_;
  bool dropping_ = false;
  uint32_t last_opened_ = 0;
};

}  // namespace kelbrant::edge
