#pragma once

#include "Library/VUtils/reports/VReportMessageParams.h"
#include "Library/VUtils/system/VFile.h"

namespace SSH2 {

// The whole file, in a secure string. Files above 16 MiB are refused.
bool ReadKeyFile(const wchar_t* path, VString& contents, VReportMessageParams& error);
bool ReadKeyFile(VFile& file, VString& contents, VReportMessageParams& error);

// A private file is accessible only to its owner. A new public one gets mode 0644, less the umask;
// an existing one keeps its mode.
enum class KeyFileSecrecy { Public, Private };

// Puts a new file in the old one's place, so that a failure loses nothing. If root saves it,
// the owner stays.
bool WriteKeyFile(const wchar_t* path, const VString& contents, KeyFileSecrecy secrecy,
                  VReportMessageParams& error);

}  // namespace SSH2
