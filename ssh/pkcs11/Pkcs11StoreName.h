#pragma once

#include <optional>

#include "ssh/keys/KeyStore.h"

namespace SSH2 {

// How keys on tokens are named:
//
//   pkcs11::prov=/usr/lib/provider.so[::SN=01 A2 FF][::OpenSSHCert=FILE][::rawkey]
//
// «rawkey», or «pkcs11key::» at the start, asks for the keys without their X.509 certificates. The
// fields «cert» and «standard» ask for them with their certificates, which is the default. Text in
// double quotes may hold «::».
struct Pkcs11StoreName {
  VUnicodeString providerPath;
  VUnicodeString serialFilter;     // empty: all certificates
  VUnicodeString certificateFile;  // OpenSSH's, for a raw key
  KeyStoreOptions options;
};

inline constexpr std::wstring_view kOpenSSHCertificateField = L"OpenSSHCert=";

// Nothing for any other text, which is then the name of a file.
std::optional<Pkcs11StoreName> ParsePkcs11StoreName(std::wstring_view text,
                                                    KeyStoreOptions options);

}  // namespace SSH2
