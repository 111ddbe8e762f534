#pragma once

#include "ssh/keys/KeyStore.h"

namespace SSH2 {

// How a user names an identity: «NAME[::OpenSSHCert=FILE][::suppress][::rawkey]». The name is a
// file-name template, and may be that of the public key or certificate beside the private key.
struct KeyStoreName {
  explicit KeyStoreName(VUnicodeString text);

  VUnicodeString expanded;  // all but the last two suffixes
  VUnicodeString store;     // what to open
  VUnicodeString certificateFile;
  KeyStoreOptions options;
};

}  // namespace SSH2
