#include "inference/remote/event_stream.h"

#include <utility>

namespace kelbrant::inference {

bool EventStream::feed(std::string_view bytes, FunctionRef<bool(std::string_view data)> on_data) {
  while (!bytes.empty()) {
    // "\r\n" is one end of a line, also when it arrives in two pieces.
    if (std::exchange(after_return_, false) && bytes.front() == '\n') {
      bytes.remove_prefix(1);
      continue;
    }
    const size_t end = bytes.find_first_of("\r\n");
    line_ += bytes.substr(0, end);
    if (end == std::string_view::npos) return true;
    after_return_ = bytes[end] == '\r';
    bytes.remove_prefix(end + 1);
    if (!end_line(on_data)) return false;
  }
  return true;
}

bool EventStream::end_line(FunctionRef<bool(std::string_view data)> on_data) {
  const std::string line = std::exchange(line_, {});
  if (!line.empty()) {
    std::string_view rest = line;
    if (rest.starts_with("data:")) {
      rest.remove_prefix(5);
      if (rest.starts_with(' ')) rest.remove_prefix(1);
      data_ += rest;
      data_ += '\n';
    }
    return true;
  }
  if (data_.empty()) return true;
  const std::string data = std::exchange(data_, {});
  return on_data(std::string_view(data).substr(0, data.size() - 1));
}

}  // namespace kelbrant::inference
