#pragma once

#include "ssh/keys/PrivateKey.h"

namespace SSH2 {

// The server's host keys, one for each algorithm, in the order in which they were loaded.
bool LoadHostKey(const wchar_t* path);      // replaces the one of the same algorithm
bool UnloadHostKey(const wchar_t* path);    // no program calls this yet
bool IsHostKeyLoaded(const wchar_t* path);  // this one or another of its algorithm
bool IsHostKeyFileUsable(const wchar_t* path, bool allowSshRsa);
void ClearHostKeys();

const std::vector<std::unique_ptr<PrivateKey>>& GetHostKeys();
// The key that can sign with this algorithm, set to do so; null when there is none.
PrivateKey* FindHostKey(const char* algorithm);

}  // namespace SSH2
