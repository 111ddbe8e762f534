#pragma once

#include "Library/VUtils/text/VStringArray.h"

// Defaults that are long, or that depend on this machine or on the SSH library.
namespace defaults {

VStringArray AnyAddress();  // with the one of IPv6 where the machine has it

VUnicodeString KeyExchangeMethods();
VUnicodeString Ciphers();
VUnicodeString MACs();
VUnicodeString Compressions();
VUnicodeString PublicKeyAlgorithms();
VUnicodeString SftpHashAlgorithms();

uint32_t ConcurrentTriggerActions();

constexpr uint16_t kFirstPassivePort = 1025, kLastPassivePort = 65535;

}  // namespace defaults
