#include "Library/VUtils/system/VFileInformation.h"

#include "Library/VUtils/messages/LastError.h"
#include "Library/VUtils/system/Paths.h"
#include "Library/VUtils/system/VFileStatus.h"

VFileInformation::VFileInformation(mode_t mode, VFileTime lastAccess, VFileTime lastWrite,
                                   uint64_t size, const VUnicodeString& name)
    : name_(name) {
  status_.st_mode = mode;
  status_.st_atime = VFileTimeToTime(lastAccess);
  status_.st_mtime = VFileTimeToTime(lastWrite);
  status_.st_size = static_cast<off_t>(size);
}

bool VGetFileInformation(const wchar_t* path, VFileInformation& out, bool requireDirectory) {
  const VFileStatus status(path);
  if (!status.Exists()) return false;
  VUnicodeString name;
  VSplitPath(path, name);
  out = VFileInformation(status.GetStat(), name);
  if (!requireDirectory || out.IsDirectory()) return true;
  VSetLastError(ENOTDIR);
  return false;
}

bool VFindExistingDirectory(const wchar_t* path, VUnicodeString& existing, VUnicodeString& rest) {
  existing = path;
  rest.Empty();
  VFileInformation information;
  while (!existing.IsEmpty() && !VGetFileInformation(existing.c_str(), information, true)) {
    VUnicodeString name;
    existing = VSplitPath(existing, name);
    rest = rest.IsEmpty() ? name : VCombinePath(name, rest);
  }
  return !existing.IsEmpty();
}
