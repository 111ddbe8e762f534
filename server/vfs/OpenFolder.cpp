#include "server/vfs/OpenFolder.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <string_view>

#include "Library/VUtils/messages/LastError.h"
#include "Library/VUtils/system/Retry.h"

OpenFolder::~OpenFolder() {
  const int error = VGetLastError();
  if (descriptor_ != -1) close(descriptor_);
  VSetLastError(error);
}

// False at the end of the folder, and if reading fails.
bool OpenFolder::Read() {
  constexpr size_t kSize = 32 << 10;
  if (!entries_) entries_ = std::make_unique_for_overwrite<char[]>(kSize);
  const auto size = Retry([&] { return getdents64(descriptor_, entries_.get(), kSize); });
  // Another process may have deleted the folder.
  if (size == -1 && VGetLastError() == ENOENT) VSetLastError(0);
  size_ = size > 0 ? static_cast<size_t>(size) : 0;
  next_ = 0;
  return size > 0;
}

// The next entry of those that have been read.
const dirent64* OpenFolder::Take() {
  while (next_ < size_) {
    const auto* entry = reinterpret_cast<const dirent64*>(entries_.get() + next_);
    next_ += entry->d_reclen;
    const std::string_view name = entry->d_name;
    if (name != "." && name != "..") return entry;
  }
  return nullptr;
}

const dirent64* OpenFolder::Next() {
  for (;;) {
    if (const dirent64* entry = Take()) return entry;
    if (!Read()) return nullptr;
  }
}

mode_t OpenFolder::GetType(const dirent64& entry) const {
  if (entry.d_type != DT_UNKNOWN) return DTTOIF(entry.d_type);
  struct stat status;
  const auto look = [&] {
    return fstatat(descriptor_, entry.d_name, &status, AT_SYMLINK_NOFOLLOW);
  };
  return Retry(look) == 0 ? status.st_mode & S_IFMT : S_IFREG;
}
