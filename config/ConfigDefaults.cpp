/*
 * Builds the long or machine-dependent default values when they are asked for. The algorithm lists
 * are joined from the tables of the SSH library through a filter, so a change to those tables
 * changes the defaults as well. Only the key exchange methods are written out here and have to be
 * kept up by hand.
 */
#include "config/ConfigDefaults.h"

#include "Library/VUtils/net/InternetAddress.h"
#include "Library/VUtils/system/ProcessEnvironment.h"
#include "ssh/algorithms/AlgorithmLists.h"

using SSH2::GetAlgorithmTables;

VStringArray defaults::AnyAddress() {
  VStringArray addresses{L"0.0.0.0"};
  if (IsIPv6Supported()) addresses.Add(L"::");
  return addresses;
}

static VUnicodeString Join(const SSH::AlgorithmTable& table, int filter) {
  return VUnicodeString(SSH::JoinEnabledNames(table, filter));
}

// SSH reads such a list as an order of preference, so moving a name changes what gets negotiated.
VUnicodeString defaults::KeyExchangeMethods() {
  return L"curve25519-sha256,ecdh-sha2-nistp521,ecdh-sha2-nistp384,ecdh-sha2-nistp256,"
         L"diffie-hellman-group-exchange-sha256,diffie-hellman-group15-sha512,"
         L"diffie-hellman-group16-sha512,diffie-hellman-group17-sha512,"
         L"diffie-hellman-group18-sha512,diffie-hellman-group14-sha256,"
         L"diffie-hellman-group14-sha1,diffie-hellman-group-exchange-sha1";
}

VUnicodeString defaults::Ciphers() {
  return Join(GetAlgorithmTables().cipher, SSH::kWithoutNone | SSH::kOnlyRecommended);
}

VUnicodeString defaults::MACs() {
  return Join(GetAlgorithmTables().mac, SSH::kWithoutNone | SSH::kOnlyRecommended);
}

VUnicodeString defaults::Compressions() {
  return Join(GetAlgorithmTables().compression, 0);
}

VUnicodeString defaults::PublicKeyAlgorithms() {
  return Join(GetAlgorithmTables().serverUserKey, SSH::kWithoutNone);
}

VUnicodeString defaults::SftpHashAlgorithms() {
  return Join(GetAlgorithmTables().hash, 0);
}

// Two for each processor, so 8 on a machine with four.
uint32_t defaults::ConcurrentTriggerActions() {
  return 2 * VGetProcessorCount();
}
