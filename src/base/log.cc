#include "base/log.h"

#include <atomic>
#include <cstdint>
#include <cstdio>
#include <ctime>
#include <string>
#include <string_view>

#include "base/clock.h"
#include "base/text/utf8.h"

namespace kelbrant {
namespace {

std::atomic<bool> with_time = false;

std::string time_now() {
  const int64_t now_ms = Clock::system().now_ms();
  const std::time_t seconds = now_ms / 1000;
  std::tm utc;
  gmtime_r(&seconds, &utc);
  return fmt::format("{:04}-{:02}-{:02}T{:02}:{:02}:{:02}.{:03}Z ", utc.tm_year + 1900,
                     utc.tm_mon + 1, utc.tm_mday, utc.tm_hour, utc.tm_min, utc.tm_sec,
                     now_ms % 1000);
}

// Control characters of ASCII (C0) and of the second set (C1), which some terminals obey, too.
bool is_control(char32_t character) {
  return character < 0x20 || (character >= 0x7f && character < 0xa0);
}

// Escapes control characters, so that quoted input can neither forge a log line nor control the
// reader's terminal. All lines pass here, so callers need not escape anything.
std::string as_line(std::string_view text) {
  std::string line;
  line.reserve(text.size() + 1);
  while (!text.empty()) {
    const char32_t character = take_code_point(text);
    if (character == '\n') {
      line += "\\n";
    } else if (is_control(character)) {
      line += fmt::format("\\x{:02x}", static_cast<uint32_t>(character));
    } else {
      append_code_point(line, character);
    }
  }
  return line += '\n';
}

}  // namespace

void begin_log_lines_with_time() { with_time = true; }

void write_log_line(std::string text) {
  if (with_time) text.insert(0, time_now());
  const std::string line = as_line(text);
  std::fwrite(line.data(), 1, line.size(), stderr);
}

void write_progress_line(std::string text) {
  const std::string line = as_line(text);
  std::fwrite(line.data(), 1, line.size(), stdout);
  std::fflush(stdout);
}

}  // namespace kelbrant
