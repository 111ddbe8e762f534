/*
 * Edits lists of listen addresses in place, so that entries which stay keep their certificates.
 */
#include "config/items/ListenAddressEdits.h"

#include <algorithm>

static bool HasAddress(const HttpListenAddressArray& list, const VUnicodeString& address) {
  // Compares the text only, unlike operator==: another spelling of an address counts as a
  // different one.
  return std::ranges::find(list, address, &ListenAddress::address) != list.end();
}

void MergeFromTextList(HttpListenAddressArray& list, const VStringArray& addresses) {
  const HttpListenAddressArray wanted(addresses);
  std::erase_if(list, [&](const auto& entry) { return !HasAddress(wanted, entry.address); });
  for (const HttpListenAddress& entry : wanted) {
    // Looks in the growing list, so an address that is wanted twice is added once.
    if (!HasAddress(list, entry.address)) list.push_back(entry);
  }
}

void ApplyGlobalSettings(FtpsListenAddressArray& list, uint32_t requiredEncryptionLevel,
                         uint32_t clientCertificateAuthenticationMode) {
  for (FtpsListenAddress& entry : list) {
    // Entries with a stored choice keep it, even if their settings equal the global ones.
    if (!entry.isLegacyEntry) continue;
    entry.useGlobalSettings =
        entry.requiredEncryptionLevel == requiredEncryptionLevel &&
        entry.clientCertificateAuthenticationMode == clientCertificateAuthenticationMode;
  }
}
