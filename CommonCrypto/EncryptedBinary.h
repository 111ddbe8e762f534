#pragma once

#include "CommonCrypto/EncryptedStringKey.h"

// Protected strings and their keys as bytes instead of hexadecimal text.
// No program uses this yet, only its tests.

// The version's prefix, the key's salt and the ciphertext. A null source stands for the system's.
bool EncipherBinary(std::string_view secret, const VEncryptedStringKeyData& key,
                    IRandomSource* source, VString& out);
// Uses `key` as it is, whatever the salt. False, with `secret` unchanged, when the bytes are
// damaged or belong to another key. Empty `bytes` hold the empty secret.
bool DecipherBinary(std::string_view bytes, const VEncryptedStringKeyData& key, VString& secret);

// The version, then four fields, each after its length: the cipher's name, the salt, the key
// material in clear, and the text of the enciphered pass phrase. Version and lengths are big-endian
// uint32. A secure string.
VString WriteEncryptedStringKey(const VEncryptedStringKeyData& key);
// Null when the bytes are malformed.
VEncryptedStringKeyData::Pointer ReadEncryptedStringKey(std::string_view bytes);
