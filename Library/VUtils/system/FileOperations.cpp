/*
 * Wraps the system's calls on paths. Where there are two overloads, the wide one converts the path
 * and goes on to the narrow one only if that worked. The narrow one makes the call and leaves
 * errno as the cause of a failure.
 */
#include "Library/VUtils/system/FileOperations.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <climits>
#include <cstdio>
#include <cstdlib>

#include "Library/VUtils/messages/LastError.h"
#include "Library/VUtils/system/ProcessGroups.h"
#include "Library/VUtils/system/Retry.h"
#include "Library/VUtils/text/Encoding.h"

static constexpr mode_t kDirectoryMode = 0777;

bool VDeleteFile(const wchar_t* path) {
  std::string native;
  return VFileNameToNative(path, native) && VDeleteFile(native.c_str());
}

bool VDeleteFile(const char* nativePath) {
  return Retry([&] { return unlink(nativePath); }) == 0;
}

bool VMoveFile(const wchar_t* from, const wchar_t* to) {
  std::string nativeFrom, nativeTo;
  return VFileNameToNative(from, nativeFrom) && VFileNameToNative(to, nativeTo) &&
         VMoveFile(nativeFrom.c_str(), nativeTo.c_str());
}

// An existing target file is replaced in one step. Nothing is copied, so a move to another file
// system fails with EXDEV.
bool VMoveFile(const char* nativeFrom, const char* nativeTo) {
  return rename(nativeFrom, nativeTo) == 0;
}

bool VCreateDirectory(const wchar_t* path, const VSecurityAttributes* attributes) {
  std::string native;
  return VFileNameToNative(path, native) && VCreateDirectory(native.c_str(), attributes);
}

bool VCreateDirectory(const char* nativePath, const VSecurityAttributes* attributes) {
  process_groups::RestoreOwn();
  // The umask also cuts the mode from the attributes: 0770 under umask 027 becomes 0750.
  return mkdir(nativePath, attributes ? attributes->GetMode() : kDirectoryMode) == 0;
}

bool VRemoveDirectory(const wchar_t* path) {
  std::string native;
  return VFileNameToNative(path, native) && VRemoveDirectory(native.c_str());
}

bool VRemoveDirectory(const char* nativePath) {
  return rmdir(nativePath) == 0;
}

bool VGetRealPath(const wchar_t* path, VUnicodeString& out, IReportMessageParams& error,
                  bool missingIsNoError) {
  out.Empty();
  std::string native;
  if (!VFileNameToNative(path, native)) {
    error.Reset(static_cast<uint32_t>(VGetLastError()));
    return false;
  }
  VString real;
  if (!VGetRealPath(native.c_str(), real, error, missingIsNoError)) return false;
  out = VFileNameFromNative(real);
  return true;
}

bool VGetRealPath(const char* nativePath, VString& out, IReportMessageParams& error,
                  bool missingIsNoError) {
  char real[PATH_MAX] = "";  // where the path is missing, the C library leaves how far it came
  const bool isFound = Retry([&] { return realpath(nativePath, real); }) != nullptr;
  // Only ENOENT is tolerated; a folder that may not be searched stays an error. With "/tmp/a/b"
  // where "a" is missing, the result is "/tmp/a" and success.
  if (!isFound && !(missingIsNoError && errno == ENOENT)) {
    error.Reset(static_cast<uint32_t>(VGetLastError()));
    out.Empty();
    return false;
  }
  // Clears the ENOENT of a tolerated missing path, so the last error doesn't tell the caller
  // whether the path exists.
  VSetLastError(0);
  out = real;
  return true;
}

VUnicodeString VGetTempDirectory() {
  return L"/tmp";
}

int RestrictFileAccess(const wchar_t* path) {
  std::string native;
  // Mode 0600 replaces all earlier permission bits, execution included. chmod follows a link, so
  // its target is what changes.
  const bool restricted = VFileNameToNative(path, native) &&
                          Retry([&] { return chmod(native.c_str(), S_IRUSR | S_IWUSR); }) == 0;
  return restricted ? 0 : VGetLastError();
}
