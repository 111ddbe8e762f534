/*
 * Asks the proc file system where a descriptor leads, and compares that with a path noted earlier.
 */
#include "Library/VUtils/system/FolderPlace.h"

#include <unistd.h>

#include <climits>

std::string FindOpenPath(int descriptor) {
  char path[PATH_MAX];
  const std::string link = "/proc/self/fd/" + std::to_string(descriptor);
  const ssize_t length = readlink(link.c_str(), path, sizeof path);
  // readlink adds no terminating null, so its length bounds the text; a failure gives an empty
  // one.
  return {path, length > 0 ? static_cast<size_t>(length) : 0};
}

bool LiesAt(int folder, const std::string& path) {
  const std::string found = FindOpenPath(folder);
  // An unknown place on either side counts as unmoved.
  return found.empty() || path.empty() || found == path;
}
