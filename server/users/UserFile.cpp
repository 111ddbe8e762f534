#include "server/users/UserFile.h"

#include <fcntl.h>

#include "Library/VUtils/text/Encoding.h"

bool OpenUserFile(const VUnicodeString& path, VFile& file, struct stat& status, int flags) {
  std::string native;
  if (!VFileNameToNative(path, native)) return false;
  file.AttachDescriptor(open(native.c_str(), O_RDONLY | O_NONBLOCK | O_NOCTTY | O_CLOEXEC | flags));
  return file.IsOpen() && file.GetStatus(&status);
}
