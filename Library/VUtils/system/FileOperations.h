#pragma once

#include "Library/VUtils/reports/VReportMessageParams.h"
#include "Library/VUtils/system/VSecurityAttributes.h"

// Operations on paths. Failures leave their cause in the last error. Narrow paths are the system's
// own bytes.

bool VDeleteFile(const wchar_t* path);
bool VDeleteFile(const char* nativePath);
bool VMoveFile(const wchar_t* from, const wchar_t* to);
bool VMoveFile(const char* nativeFrom, const char* nativeTo);

// Mode 0777, under the process's umask, when no attributes are given.
bool VCreateDirectory(const wchar_t* path, const VSecurityAttributes* attributes = nullptr);
bool VCreateDirectory(const char* nativePath, const VSecurityAttributes* attributes = nullptr);
bool VRemoveDirectory(const wchar_t* path);
bool VRemoveDirectory(const char* nativePath);

// The absolute path without links, "." and "..". A failure empties `out` and is put in the report.
// Where a missing path is no error, `out` then ends with the first part that is missing.
bool VGetRealPath(const wchar_t* path, VUnicodeString& out, IReportMessageParams& error,
                  bool missingIsNoError = false);
bool VGetRealPath(const char* nativePath, VString& out, IReportMessageParams& error,
                  bool missingIsNoError = false);

inline constexpr int kMostLinks = 40;  // in one path, as for the kernel

VUnicodeString VGetTempDirectory();
// The longest name to give a file; a suffix such as ".tmp" still fits behind it.
constexpr uint64_t VGetMaxFileNameLength() {
  return 251;
}

// Makes a file accessible to its owner only, for host keys, the user database and the like. 0 or an
// errno.
int RestrictFileAccess(const wchar_t* path);
