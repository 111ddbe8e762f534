#pragma once

#include "CommonCrypto/IRandomSource.h"

namespace CryptoPP {
class RandomNumberGenerator;
}

// The process-wide source of every unpredictable byte: keys, nonces, padding, cookies, salts. It is
// seeded from the system on first use, and again by itself in a process that was forked since. Null
// when it can't be seeded (msg::RandomSourceFailed): there is no weaker fallback.
VUnknownPointer<IRandomSource> GetRandomSource();

// The same source as Crypto++ takes it, for key generation and key exchange. Null as above.
CryptoPP::RandomNumberGenerator* GetCryptoRng();

// Wipes the source's state, for when the SSH library stops. The next use seeds it again.
void DropRandomSource();
