// The key derivation bcrypt_pbkdf, with which OpenSSH protects private-key files.

#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

// Derives `keyLength` bytes of key from a password and a file's raw salt and rounds. The time taken
// grows with both `rounds` and `keyLength`. False, with nothing written, when the password or the
// salt is empty, the salt is above 1 MiB or there are no rounds.
bool BcryptPbkdf(std::string_view password, std::string_view salt, uint8_t* key, size_t keyLength,
                 unsigned rounds);

// The same, but the empty password is allowed. For keys that aren't those of OpenSSH's files.
bool DeriveBcryptKey(std::string_view password, std::string_view salt, uint8_t* key,
                     size_t keyLength, unsigned rounds);
