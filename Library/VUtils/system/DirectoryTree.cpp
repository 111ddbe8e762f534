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
  // With the dot, access() fails for anything but a directory.
  return access((existing + "/.").c_str(), W_OK | X_OK) == 0;
}

static bool RemoveTree(int parent, const char* name, const std::string& path);

// Works by descriptors and the system's own names: neither a name that isn't text nor a directory
// that is swapped for a link meanwhile leads it astray. `path` is where the directory lies, or
// empty if unknown.
static bool RemoveEntries(DIR* stream, const std::string& path) {
  const int directory = dirfd(stream);
  for (;;) {
    errno = 0;
    const dirent* entry = readdir(stream);
    if (!entry) return errno == 0;
    const std::string_view name = entry->d_name;
    if (name == "." || name == "..") continue;
    if (!LiesAt(directory, path)) return true;
    if (Retry([&] { return unlinkat(directory, entry->d_name, 0); }) == 0) continue;
    if (errno == EISDIR && RemoveTree(directory, entry->d_name, path)) continue;
    if (errno != ENOENT) return false;
  }
}

static bool EmptyAndClose(int descriptor, const std::string& path) {
  DIR* stream = fdopendir(descriptor);
  const bool isEmpty = stream && RemoveEntries(stream, path);
  const int error = errno;
  if (stream) {
    closedir(stream);
  } else {
    close(descriptor);
  }
  VSetLastError(error);
  return isEmpty;
}

// `path` is where the parent lies, or empty if unknown.
static bool RemoveTree(int parent, const char* name, const std::string& path) {
  const int descriptor =
      Retry([&] { return openat(parent, name, O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC); });
  const std::string below = path.empty() ? path : VCombinePath(path, name).c_str();
  if (descriptor != -1 && !EmptyAndClose(descriptor, below)) return false;
  if (!LiesAt(parent, path)) return true;
  // An unreadable directory may still be empty, and otherwise this names the reason.
  return unlinkat(parent, name, AT_REMOVEDIR) == 0;
}

bool RemoveDirectoryTreeAt(int parent, const char* name) {
  return RemoveTree(parent, name, FindOpenPath(parent));
}

bool RemoveDirectoryTree(const wchar_t* path) {
  std::string native;
  return VFileNameToNative(path, native) && RemoveDirectoryTree(native.c_str());
}

bool RemoveDirectoryTree(const char* nativePath) {
  std::string path = nativePath;
  while (path.size() > 1 && path.ends_with('/')) path.pop_back();  // "/" would follow a link
  return RemoveDirectoryTreeAt(AT_FDCWD, path.c_str());
}
