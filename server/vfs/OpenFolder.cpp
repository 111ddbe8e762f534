/*
 * Owns a directory stream made from a descriptor and hands out its entries, taking care of errno,
 * which alone tells the end from a failed read.
 */
#include "server/vfs/OpenFolder.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <string_view>

#include "Library/VUtils/system/Retry.h"

OpenFolder::OpenFolder(int descriptor) {
  if (descriptor == -1) return;
  stream_.reset(fdopendir(descriptor));
  // fdopendir takes over the descriptor only if it succeeds.
  if (!stream_) close(descriptor);
}

void OpenFolder::Closer::operator()(DIR* stream) const {
  const int error = errno;
  closedir(stream);
  errno = error;
}

const dirent* OpenFolder::Next() {
  for (;;) {
    // Retry sets the last error to 0 first.
    const dirent* const entry = Retry([&] { return readdir(stream_.get()); });
    if (!entry) return nullptr;
    const std::string_view name = entry->d_name;
    if (name != "." && name != "..") return entry;
  }
}

mode_t OpenFolder::GetType(const dirent& entry) const {
  // Some file systems leave the type unknown, and only then does an entry cost another system
  // call.
  if (entry.d_type != DT_UNKNOWN) return DTTOIF(entry.d_type);
  struct stat status;
  const auto look = [&] {
    return fstatat(GetDescriptor(), entry.d_name, &status, AT_SYMLINK_NOFOLLOW);
  };
  return Retry(look) == 0 ? status.st_mode & S_IFMT : S_IFREG;
}
