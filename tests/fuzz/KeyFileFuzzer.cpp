#include "ssh/keys/KeyFile.h"

// Everything of a key file that is read before a passphrase is asked for.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const VString contents(reinterpret_cast<const char*>(data), size);
  VReportMessageParams error;
  const auto file = SSH2::ParseKeyFile(L"", contents, error);
  if (!file) return 0;
  while (file->MoveNext()) {
    const auto key = file->GetKey();
    if (key) key->GetFingerprint(SSH2::FingerprintType::MD5, SSH2::FingerprintEncoding::Base64);
  }
  file->GetPrivateKey(nullptr);
  return 0;
}
