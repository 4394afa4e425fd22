#include "base/log.h"

#include <atomic>
#include <cstdio>
#include <ctime>

#include "base/clock.h"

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

}  // namespace

void begin_log_lines_with_time() { with_time = true; }

void write_log_line(std::string text) {
  if (with_time) text.insert(0, time_now());
  text.push_back('\n');
  std::fwrite(text.data(), 1, text.size(), stderr);
}

void write_progress_line(std::string text) {
  text.push_back('\n');
  std::fwrite(text.data(), 1, text.size(), stdout);
  std::fflush(stdout);
}

}  // namespace kelbrant
