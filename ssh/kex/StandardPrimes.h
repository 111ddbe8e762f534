#pragma once

#include <cryptopp/integer.h>

namespace SSH2 {

// The primes of RFC 2409 (1024 bits) and RFC 3526 (2048, 3072, 4096, 6144 and 8192 bits), all with
// the generator 2.
CryptoPP::Integer GetStandardPrime(unsigned bits);

}  // namespace SSH2
