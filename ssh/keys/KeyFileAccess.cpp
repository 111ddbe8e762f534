#include "ssh/keys/KeyFileAccess.h"

#include <unistd.h>

#include <algorithm>

#include "Library/VUtils/system/FileOperations.h"
#include "Library/VUtils/system/Paths.h"
#include "Library/VUtils/system/VFileStatus.h"
#include "ssh/keys/KeyErrors.h"
#include "ssh/packet/SshMessages.h"

namespace SSH2 {

bool ReadKeyFile(const wchar_t* path, VString& contents, VReportMessageParams& error) {
  VFile file;
  if (file.Open(path, kReadData, FileDisposition::OpenExisting)) {
    return ReadKeyFile(file, contents, error);
  }
  error = KeyError(VGetLastError());
  return false;
}

bool ReadKeyFile(VFile& file, VString& contents, VReportMessageParams& error) {
  constexpr size_t kLargest = 16 << 20, kFirstStep = 1 << 14;
  contents = VString("", StringMode::Secure);
  for (size_t length = 0, count = 1; count > 0; length += count) {
    if (length > kLargest) {
      error = KeyError(msg::FileFormatIncorrect);
      return false;
    }
    const size_t step = std::max(length, kFirstStep);  // doubles: each step copies the file so far
    char* buffer = contents.GetBuffer(length + step);
    if (!file.Read(buffer + length, step, &count)) {
      error = KeyError(VGetLastError());
      return false;
    }
    contents.SetLength(length + count);
  }
  return true;
}

// Gives the new file, while it is still empty, the old one's owner, and a public one also its mode.
// Only root can set the owner; otherwise the file belongs to the user who saves it.
static bool InheritAccess(VFile& file, const VFileStatus& old, KeyFileSecrecy secrecy) {
  if (!old.Exists()) return true;
  const struct stat& status = old.GetStat();
  if (geteuid() == 0 && fchown(file.GetDescriptor(), status.st_uid, status.st_gid) != 0) {
    return false;
  }
  return secrecy == KeyFileSecrecy::Private || file.SetMode(status.st_mode & 07777);
}

static bool Replace(const VUnicodeString& path, const VString& contents, KeyFileSecrecy secrecy) {
  const VFileStatus old(path.c_str());
  VFile file;
  // What isn't a regular file, such as /dev/stdout, is written to and stays what it is.
  if (old.Exists() && !old.IsRegularFile()) {
    return file.Open(path.c_str(), kWriteData, FileDisposition::OpenExisting) &&
           file.WriteAll(contents.c_str(), contents.length());
  }

  VUnicodeString name, temporary;
  VUnicodeString folder = VSplitPath(path, name);
  if (folder.IsEmpty()) folder = L".";
  const VUnicodeString prefix = VUnicodeString(L".") + name + VUnicodeString(L".");
  file.SetSecurityAttributes(VSecurityAttributes(secrecy == KeyFileSecrecy::Private ? 0600 : 0644));
  if (!file.CreateTempFile(folder.c_str(), prefix.c_str(), 0, &temporary)) return false;
  if (InheritAccess(file, old, secrecy) && file.WriteAll(contents.c_str(), contents.length()) &&
      fsync(file.GetDescriptor()) == 0 && VMoveFile(temporary.c_str(), path.c_str())) {
    return true;
  }
  const int cause = VGetLastError();
  VDeleteFile(temporary.c_str());
  VSetLastError(cause);
  return false;
}

bool WriteKeyFile(const wchar_t* path, const VString& contents, KeyFileSecrecy secrecy,
                  VReportMessageParams& error) {
  // A link stays one: the file that it leads to is replaced.
  VUnicodeString target(path);
  if (VFileStatus(path).IsRegularFile() && !VGetRealPath(path, target, error)) return false;
  if (Replace(target, contents, secrecy)) return true;
  error = KeyError(VGetLastError());
  return false;
}

}  // namespace SSH2
