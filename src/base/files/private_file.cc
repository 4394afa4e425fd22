#include "base/files/private_file.h"

#include <cerrno>

#include <fcntl.h>
#include <unistd.h>

namespace kelbrant {

IoResult<> replace_file_with_mode(const std::string& path, ByteView content, mode_t mode) {
  const std::string temporary = path + ".tmp";
  ::unlink(temporary.c_str());
  const int fd = ::open(temporary.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, mode);
  if (fd < 0) return fail(IoError::from_errno(errno));
  ::close(fd);
  IoResult<> written = FileSystem::real().replace_file(path, temporary, content);
  if (!written) ::unlink(temporary.c_str());
  return written;
}

}  // namespace kelbrant
