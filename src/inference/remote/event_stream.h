// Server-sent events, taken apart as their bytes arrive.

#pragma once

#include <string>
#include <string_view>

#include "base/function_ref.h"

namespace kelbrant::inference {

class EventStream {
 public:
  // Calls `on_data` with the data of each event that is whole now, until it returns false; then
  // returns false too.
  bool feed(std::string_view bytes, FunctionRef<bool(std::string_view data)> on_data);

 private:
  bool end_line(FunctionRef<bool(std::string_view data)> on_data);

  std::string line_;
  std::string data_;  // with a line feed after each line
  bool after_return_ = false;
};

}  // namespace kelbrant::inference
