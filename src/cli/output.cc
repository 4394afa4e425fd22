#include "cli/output.h"

#include <cerrno>
#include <cstdio>
#include <fstream>
#include <optional>
#include <string>

#include <sys/stat.h>
#include <unistd.h>

#include "base/files/file.h"
#include "base/files/private_file.h"
#include "base/log.h"
#include "base/result.h"
#include "cli/help.h"

namespace kelbrant::cli {
namespace {

std::string help_of(std::string_view command) {
  std::optional<std::string> page = command_help(command);
  INVARIANT(page, "every command is described in the command table");
  return std::move(*page);
}

}  // namespace

ExitStatus print(std::string_view text) {
  std::fwrite(text.data(), 1, text.size(), stdout);
  if (std::fflush(stdout) == 0 && !std::ferror(stdout)) return kSuccess;
  log_line("kelbrant: cannot write to standard output: {}", IoError::from_errno(errno).message());
  return kFailure;
}

std::optional<std::string> write_file(const std::string& path, std::string_view text) {
  struct stat old = {};
  const bool is_new = ::lstat(path.c_str(), &old) != 0;
  if (is_new || (S_ISREG(old.st_mode) && old.st_uid == ::geteuid() && old.st_gid == ::getegid())) {
    if (!is_new) ::umask(0);  // the new file gets the old one's permissions as they are
    const auto written = replace_file_with_mode(path, text, is_new ? 0666 : old.st_mode & 0777);
    if (written) return std::nullopt;
    // In some places a file can be written but not replaced, such as one mounted into a container.
    const int code = written.error().code();
    if (code != EACCES && code != EBUSY && code != EINVAL && code != EROFS) {
      return written.error().message();
    }
  }
  errno = 0;
  if (std::ofstream(path) << text << std::flush) return std::nullopt;
  return IoError::from_errno(errno).message();
}

ExitStatus refuse(std::string_view problem, std::string_view command) {
  log_line("{}", problem);
  std::fputs(("\n" + help_of(command) + "\n").c_str(), stderr);
  return kUsageError;
}

ExitStatus print_help(std::string_view command) { return print(help_of(command)); }

}  // namespace kelbrant::cli
