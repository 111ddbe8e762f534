#pragma once

#include "CommonCrypto/EncryptedStringKey.h"

// Makes the memory through which the processes of a daemon agree on one key for their protected
// strings (VEncryptedString). Every program calls it before its first fork; further calls do
// nothing. False leaves each process with a key of its own.
bool InitializeProtectedStrings();

// That key. Null when it can't be made; the next call tries again.
VEncryptedStringKeyData::Pointer GetEncryptedStringKey();
