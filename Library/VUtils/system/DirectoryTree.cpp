#include "Library/VUtils/system/DirectoryTree.h"

#include <dirent.h>
#include <fcntl.h>
#include <unistd.h>

#include <string>
#include <string_view>

#include "Library/VUtils/messages/LastError.h"
#include "Library/VUtils/system/FileOperations.h"
#include "Library/VUtils/system/FolderPlace.h"
#include "Library/VUtils/system/Paths.h"
#include "Library/VUtils/system/Retry.h"
#include "Library/VUtils/system/VFileStatus.h"
#include "Library/VUtils/text/Encoding.h"

bool CreateDirectoryTree(const wchar_t* path, const VSecurityAttributes* attributes) {
  std::string native;
  return VFileNameToNative(path, native) && CreateDirectoryTree(native.c_str(), attributes);
}

bool CreateDirectoryTree(const char* nativePath, const VSecurityAttributes* attributes) {
  if (VCreateDirectory(nativePath, attributes)) return true;
  if (errno == EEXIST) {
    const bool isDirectory = VFileStatus(nativePath).IsDirectory();
    VSetLastError(EEXIST);
    return isDirectory;
  }
  if (errno != ENOENT) return false;

  const VString parent = VGetDirectoryPart(nativePath);
  if (parent.IsEmpty()) {
    VSetLastError(ENOENT);
    return false;
  }
  // Another process may be creating the same tree.
  return CreateDirectoryTree(parent.c_str(), attributes) &&
         (VCreateDirectory(nativePath, attributes) || errno == EEXIST);
}

bool CanCreateDirectoryTree(const wchar_t* path) {
  std::string native;
  if (!VFileNameToNative(path, native)) return false;
  VString existing(native.c_str());
  while (!existing.IsEmpty() && access(existing.c_str(), F_OK) != 0 && errno == ENOENT) {
    existing = VGetDirectoryPart(existing);
  }
  // The dot makes what is no directory an error.
  return access((existing + "/.").c_str(), W_OK | X_OK) == 0;
}

static bool RemoveTree(int parent, const char* name, const std::string& path,
                       const struct stat* spared);

// Works by descriptors and the system's own names: neither a name that isn't text nor a directory
// that is swapped for a link meanwhile leads it astray. `path` is where the directory lies.
static bool RemoveEntries(DIR* stream, const std::string& path, const struct stat* spared) {
  const int directory = dirfd(stream);
  for (;;) {
    errno = 0;
    const dirent* entry = readdir(stream);
    if (!entry) return errno == 0;
    const std::string_view name = entry->d_name;
    if (name == "." || name == "..") continue;
    if (!LiesAt(directory, path)) return true;
    if (Retry([&] { return unlinkat(directory, entry->d_name, 0); }) == 0) continue;
    if (errno == EISDIR && RemoveTree(directory, entry->d_name, path, spared)) continue;
    if (errno != ENOENT) return false;
  }
}

static int OpenDirectory(int parent, const char* name) {
  return Retry(
      [&] { return openat(parent, name, O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC); });
}

// Does something with the entries, and closes the descriptor.
template <class Work>
static bool ReadAndClose(int descriptor, const Work& work) {
  DIR* stream = fdopendir(descriptor);
  const bool isDone = stream && work(stream);
  const int error = errno;
  if (stream) {
    closedir(stream);
  } else {
    close(descriptor);
  }
  VSetLastError(error);
  return isDone;
}

static bool EmptyAndClose(int descriptor, const std::string& path, const struct stat* spared) {
  return ReadAndClose(descriptor, [&](DIR* stream) { return RemoveEntries(stream, path, spared); });
}

static bool IsOf(const struct stat& file, int descriptor) {
  struct stat status;
  return fstat(descriptor, &status) == 0 && IsSameFile(status, file);
}

// `path` is where the parent lies.
static bool RemoveTree(int parent, const char* name, const std::string& path,
                       const struct stat* spared) {
  const int descriptor = OpenDirectory(parent, name);
  if (descriptor != -1 && spared && IsOf(*spared, descriptor)) {
    close(descriptor);
    VSetLastError(EBUSY);
    return false;
  }
  const std::string below = path.empty() ? path : path + "/" + name;
  if (descriptor != -1 && !EmptyAndClose(descriptor, below, spared)) return false;
  if (!LiesAt(parent, path)) return true;
  // An unreadable directory may still be empty, and otherwise this names the reason.
  return unlinkat(parent, name, AT_REMOVEDIR) == 0;
}

bool RemoveDirectoryTreeAt(int parent, const char* name) {
  return RemoveTree(parent, name, FindFolderPath(parent), nullptr);
}

bool EmptyDirectory(int directory, const struct stat* spared) {
  const int descriptor = OpenDirectory(directory, ".");
  return descriptor != -1 && EmptyAndClose(descriptor, FindFolderPath(descriptor), spared);
}

static bool IsLater(const timespec& time, const timespec* than) {
  if (!than) return false;
  return time.tv_sec != than->tv_sec ? time.tv_sec > than->tv_sec : time.tv_nsec > than->tv_nsec;
}

// Also of the same volume.
static bool IsMount(int parent, const char* name) {
  struct statx status;
  return statx(parent, name, AT_SYMLINK_NOFOLLOW, 0, &status) == 0 &&
         (status.stx_attributes & STATX_ATTR_MOUNT_ROOT);
}

static bool CanEmpty(int parent, const char* name, const timespec* since);

// 0, or the error. In a sticky directory of somebody else only the own entries go, and a mount
// never does.
static int CheckRemoval(int directory, const struct stat& around, const char* name,
                        const timespec* since) {
  struct stat entry;
  if (fstatat(directory, name, &entry, AT_SYMLINK_NOFOLLOW) != 0) return errno;
  const uid_t self = geteuid();
  const bool isSticky = (around.st_mode & S_ISVTX) && self != 0 && around.st_uid != self;
  if (isSticky && entry.st_uid != self) return EPERM;
  if (IsLater(entry.st_ctim, since)) return EBUSY;
  // An overlay of several volumes shows its files with other numbers than their folders.
  const bool isDirectory = S_ISDIR(entry.st_mode);
  const bool mayBeMount = isDirectory || entry.st_dev != around.st_dev;
  if (mayBeMount && IsMount(directory, name)) return EBUSY;
  if (!isDirectory) return 0;
  return CanEmpty(directory, name, since) ? 0 : errno;
}

static bool CanRemoveEntries(DIR* stream, const timespec* since) {
  const int directory = dirfd(stream);
  struct stat around;
  if (fstat(directory, &around) != 0) return false;
  const bool mayWrite = faccessat(directory, ".", W_OK | X_OK, AT_EACCESS) == 0;
  const int refusal = errno;
  for (;;) {
    errno = 0;
    const dirent* const entry = readdir(stream);
    if (!entry) return errno == 0;
    const std::string_view name = entry->d_name;
    if (name == "." || name == "..") continue;
    const int error = mayWrite ? CheckRemoval(directory, around, entry->d_name, since) : refusal;
    if (error == 0 || error == ENOENT) continue;
    VSetLastError(error);
    return false;
  }
}

static bool CanEmpty(int parent, const char* name, const timespec* since) {
  const int descriptor = OpenDirectory(parent, name);
  return descriptor != -1 &&
         ReadAndClose(descriptor, [since](DIR* stream) { return CanRemoveEntries(stream, since); });
}

bool CanEmptyDirectory(int directory, const timespec* since) {
  return CanEmpty(directory, ".", since);
}

bool RemoveDirectoryTree(const wchar_t* path) {
  std::string native;
  return VFileNameToNative(path, native) && RemoveDirectoryTree(native.c_str());
}

bool RemoveDirectoryTree(const char* nativePath) {
  std::string path = nativePath;
  while (path.size() > 1 && path.ends_with('/')) path.pop_back();  // it would follow a link
  return RemoveDirectoryTreeAt(AT_FDCWD, path.c_str());
}
