#include "base/log.h"

#include <cstdio>

namespace kelbrant {

void write_log_line(std::string text) {
  text.push_back('\n');
  std::fwrite(text.data(), 1, text.size(), stderr);
}

}  // namespace kelbrant
