// Operational messages: single lines on standard error. Lines of different threads never mix.

#pragma once

#include <string>
#include <utility>

#include <fmt/core.h>

namespace kelbrant {

// Writes the text and a newline in one system call.
void write_log_line(std::string text);

// From now on each log line begins with its time: "2026-03-01T09:30:00.250Z ". For servers; the
// output of a command needs no times.
void begin_log_lines_with_time();

// The same on standard output, for the person at the terminal. Ignores errors: if the output cannot
// be written, the program goes on.
void write_progress_line(std::string text);

template <typename... Args>
void log_line(fmt::format_string<Args...> format, Args&&... args) {
  write_log_line(fmt::format(format, std::forward<Args>(args)...));
}

template <typename... Args>
void progress_line(fmt::format_string<Args...> format, Args&&... args) {
  write_progress_line(fmt::format(format, std::forward<Args>(args)...));
}

}  // namespace kelbrant
