#pragma once

#include "Library/VUtils/text/VStringArray.h"

// Defaults that are long, or that depend on this machine or on the SSH library.
namespace defaults {

VStringArray AnyAddress();  // 0.0.0.0, and :: if the machine has IPv6

VUnicodeString KeyExchangeMethods();
VUnicodeString Ciphers();
VUnicodeString MACs();
VUnicodeString Compressions();
VUnicodeString PublicKeyAlgorithms();
VUnicodeString SftpHashAlgorithms();

uint32_t ConcurrentTriggerActions();

constexpr uint16_t kFirstPassivePort = 1025, kLastPassivePort = 65535;

}  // namespace defaults
