#pragma once

#include "Library/VUtils/text/VBasicString.h"

// What the system knows of this process, its machine and its users. The functions that answer bool
// leave `out` as it was on failure.

VUnicodeString VGetModuleFileName();  // of the running program; empty without /proc
VUnicodeString GetExecutableFolder();

bool VGetComputerName(VUnicodeString& out);
VUnicodeString VGetHostName();  // the same, empty on failure

VUnicodeString VGetCurrentUserName();  // secure; empty for a user without an entry
bool VGetCurrentUserHomeDirectory(VUnicodeString& out);
bool VGetUserHomeDirectory(const wchar_t* user, VUnicodeString& out);
