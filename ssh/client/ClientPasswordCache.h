#pragma once

#include "Library/VUtils/text/VBasicString.h"

// The secrets that last logged users in to hosts: 32 at most, enciphered, in memory that a process
// shares with the children it forks after Open. Hosts are compared without regard to case. While it
// isn't open, nothing is stored or found.
namespace SSH2::ClientPasswordCache {

void Open();
void Close();

// False when the table is full or a text is too long for it; nothing is evicted or cut.
bool Store(const wchar_t* host, const wchar_t* user, const wchar_t* secret);
bool Lookup(const wchar_t* host, const wchar_t* user, VUnicodeString& secret);
void Remove(const wchar_t* host, const wchar_t* user);

}  // namespace SSH2::ClientPasswordCache
