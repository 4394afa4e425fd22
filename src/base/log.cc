#include "base/log.h"

#include <cstdio>

namespace kelbrant {

void write_log_line(std::string text) {
  text.push_back('\n');
  std::fwrite(text.data(), 1, text.size(), stderr);
}

void write_progress_line(std::string text) {
  text.push_back('\n');
  std::fwrite(text.data(), 1, text.size(), stdout);
  std::fflush(stdout);
}

}  // namespace kelbrant
