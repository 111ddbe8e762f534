#pragma once

#include "Library/VUtils/text/VBasicString.h"

// What the system knows of this process, its machine and its users. The functions that answer bool
// leave `out` as it was on failure.

VUnicodeString VGetModuleFileName();  // of the running program; empty without /proc
VUnicodeString GetExecutableFolder();

enum class ComputerName { Host = 1, Node = 2 };  // from gethostname(), from uname()
bool VGetComputerName(VUnicodeString& out, ComputerName kind = ComputerName::Host);
VUnicodeString VGetHostName();  // empty on failure
unsigned VGetProcessorCount();  // 2 when unknown

VUnicodeString VGetCurrentUserName();  // a secure string; empty for a user without an entry
bool VGetCurrentUserHomeDirectory(VUnicodeString& out);
bool VGetUserHomeDirectory(const wchar_t* user, VUnicodeString& out);
