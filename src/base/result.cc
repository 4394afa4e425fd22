#include "base/result.h"

#include <cstdlib>

#include "base/log.h"
#include "base/threads/thread.h"

namespace kelbrant {

void fatal(std::string_view message, std::source_location where) {
  log_line("kelbrant: fatal: {} (thread {}, {}:{})", message, current_thread_name(),
           where.file_name(), where.line());
  std::abort();
}

}  // namespace kelbrant
