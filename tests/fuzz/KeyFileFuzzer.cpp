#include "ssh/keys/KeyFile.h"
#include "ssh/keys/OpenSSHPrivateKeyFileV1.h"

using namespace SSH2;

// Everything of a key file that is read before a passphrase is asked for.
static void ReadFile(const VString& contents) {
  VReportMessageParams error;
  const auto file = ParseKeyFile(L"", contents, error);
  if (!file) return;
  while (file->MoveNext()) {
    const auto key = file->GetKey();
    if (key) key->GetFingerprint(FingerprintType::MD5, FingerprintEncoding::Base64);
  }
  file->GetPrivateKey(nullptr);
}

// The fuzzer's changes to Base64 mostly break it. So an input may also be a file's decoded content,
// or a public key.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const SSHPacket::Bytes bytes(data, size);
  if (AsText(bytes).starts_with("openssh-key-v1")) {
    VString text;
    AppendArmour(text, OpenSSHPrivateKeyFileV1::kArmour, {}, bytes);
    ReadFile(text);
  } else if (!bytes.empty() && bytes[0] == 0) {
    VReportMessageParams error;
    ReadPublicKey(bytes, error);
  } else {
    ReadFile(VString(AsText(bytes)));
  }
  return 0;
}
