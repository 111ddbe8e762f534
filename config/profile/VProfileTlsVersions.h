#pragma once

#include "config/profile/VProfile.h"

// The TLS versions of the HTTPS and FTPS daemons, with the bits of tls_flag (ISslSocket.h).
inline constexpr uint32_t kTls10 = 0x20;
inline constexpr uint32_t kTls11 = 0x40;
inline constexpr uint32_t kTls12 = 0x80;
inline constexpr uint32_t kTls13 = 0x100;
inline constexpr uint32_t kDefaultTlsVersions = kTls12 | kTls13;

// «1.0=0,1.1=0,1.2=1,1.3=1»: 1 turns a version on, anything else off. Versions that aren't named
// keep their defaults, unknown ones are ignored.
class VProfileTlsVersions : public VProfile2<VUnicodeString, VProfileJoinedList> {
 public:
  VProfileTlsVersions() : VProfile2(L"Enabled TLS Versions", FormatVersions(kDefaultTlsVersions)) {}

  // Sets the bits of the versions that are on, in place of all that `flags` has for protocols.
  // False, with `flags` as they were, for a malformed text.
  bool GetVersionMask(uint32_t& flags) const;

  // The entries other than «version=0» and «version=1».
  VUnicodeString GetInvalidEntries() const;

  static VUnicodeString FormatVersions(uint32_t mask);
  // The known versions, from the oldest on. False behind the last. No program calls this yet.
  static bool VersionAt(size_t index, VUnicodeString& text, uint32_t& bit);
};
