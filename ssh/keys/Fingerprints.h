#pragma once

#include "ssh/keys/PublicKey.h"

namespace SSH2 {

const char* GetHashName(FingerprintType type);  // as CryptUtils::Hasher knows it

// Of the first key in a file, in hexadecimal; empty when it can't be read.
VString GetKeyFileFingerprint(const wchar_t* path, FingerprintType type);

// What a user compares before trusting a host: a line for each fingerprint.
VUnicodeString DescribeHostKeyFingerprints(const PublicKey& key);

}  // namespace SSH2
