#pragma once

#include <cstddef>
#include <cstdint>

// Ed25519 signatures of RFC 8032: pure, without a context. A private key is the 32-byte seed
// followed by the 32-byte public key, the layout of OpenSSH key files. Signatures are
// deterministic. Everything that touches the private key takes constant time.

// Fills a seed from /dev/urandom. False when the device gives no 32 bytes: no key may be made then.
[[nodiscard]] bool Ed25519CreateSeed(uint8_t seed[32]);

void Ed25519CreateKeyPair(uint8_t publicKey[32], uint8_t privateKey[64], const uint8_t seed[32]);

void Ed25519Sign(uint8_t signature[64], const uint8_t* message, size_t length,
                 const uint8_t privateKey[64]);

// False for an invalid signature and for a public key that is no point.
[[nodiscard]] bool Ed25519Verify(const uint8_t signature[64], const uint8_t* message, size_t length,
                                 const uint8_t publicKey[32]);
