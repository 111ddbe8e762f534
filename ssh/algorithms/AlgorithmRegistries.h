#pragma once

#include <memory>

#include "ssh/algorithms/Cipher.h"
#include "ssh/algorithms/Mac.h"

namespace SSH2 {

// Makes algorithms by their wire names; null for an unknown one. SSH-1 names its ciphers by number.
std::unique_ptr<Cipher> CreateCipher(const char* name);
std::unique_ptr<Cipher> CreateCipherBySSH1Number(int number);
// `shortSha1Key`: the peer's software uses 128-bit keys for HMAC-SHA1.
std::unique_ptr<Mac> CreateMac(const char* name, bool shortSha1Key = false);

}  // namespace SSH2
