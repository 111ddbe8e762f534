#pragma once

#include "ssh/keys/KeyFile.h"

namespace SSH2 {

enum class KeyFileFormat {
  StandardPublic,     // RFC 4716
  OpenSSHPublic,      // one line
  OpenSSHPrivate,     // PEM
  OpenSSHPrivateV1,   // openssh-key-v1
  MarvossPrivate,     // Tervox's own
  MarvossSSH1Private  // Tervox's own for protocol version 1, which is only read
};

// An empty key file, to be saved to.
KeyStorePointer CreateKeyFileByFormat(KeyFileFormat format, const wchar_t* path);

// An empty key file of the format that the contents have; null for none that is known.
KeyFilePointer CreateKeyFileFor(std::string_view contents, const wchar_t* path);

}  // namespace SSH2
