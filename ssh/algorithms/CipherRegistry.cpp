// Creates ciphers by wire name or SSH-1 number from one table, which also supplies the list of
// ciphers for the algorithm tables. What it returns has no key yet, so the caller sets one for its
// direction before the first packet. The macro must come before the Crypto++ headers, which
// provide the namespace Weak, needed here for ARC4, only if it is defined.
#define CRYPTOPP_ENABLE_NAMESPACE_WEAK 1
#include <cryptopp/aes.h>
#include <cryptopp/arc4.h>
#include <cryptopp/twofish.h>
#include <string.h>

#include <algorithm>

#include "ssh/algorithms/AlgorithmRegistries.h"
#include "ssh/algorithms/CipherAesGcm.h"
#include "ssh/algorithms/CipherChaCha20Poly1305.h"
#include "ssh/algorithms/SSH1Ciphers.h"

namespace SSH2 {

namespace {

using CryptoPP::AES;

// Leaves the data as it is. The empty Encrypt and Decrypt are needed because those of the base
// class abort. SSH pads packets to multiples of 8 bytes at least, hence the block size.
class CipherNone final : public Cipher {
 public:
  size_t GetBlockSize() const override { return 8; }
  size_t GetKeyLength() const override { return 0; }
  size_t GetIVLength() const override { return 0; }
  void SetEncryptionKey(const uint8_t*, const uint8_t*) override {}
  void SetDecryptionKey(const uint8_t*, const uint8_t*) override {}
  void Encrypt(uint8_t*, size_t) override {}
  void Decrypt(uint8_t*, size_t) override {}
};

using CipherRC4 = ModeCipher<CryptoPP::Weak::ARC4, 8, 0>;

// Passes the key length on to the constructor, if there is one: Create<CipherAesGcm, 32> makes a
// CipherAesGcm(32). All instances have the same function type, so that the table can point to
// them.
template <class Class, size_t... kKeyLength>
std::unique_ptr<Cipher> Create() {
  return std::make_unique<Class>(kKeyLength...);
}

constexpr int kSSH2Only = -1;

struct CipherEntry {
  SSH::AlgorithmRow row;  // empty: SSH-1 only
  // Null for a cipher that is known by name but can't be created.
  std::unique_ptr<Cipher> (*create)() = nullptr;
  int ssh1Number = kSSH2Only;
};

using enum SSH::Use;

// The order of preference. Key files also use disabled ones.
constexpr CipherEntry kCiphers[] = {
    {{"aes256-gcm@openssh.com", "AES-256-GCM"}, Create<CipherAesGcm, 32>},
    {{"aes128-gcm@openssh.com", "AES-128-GCM"}, Create<CipherAesGcm, 16>},
    {{"chacha20-poly1305@openssh.com", "ChaCha20-Poly1305"}, Create<CipherChaCha20Poly1305>},
    {{"aes256-ctr", "AES-256-CTR"}, Create<CtrCipher<AES>, 32>},
    {{"aes192-ctr", "AES-192-CTR"}, Create<CtrCipher<AES>, 24>},
    {{"aes128-ctr", "AES-128-CTR"}, Create<CtrCipher<AES>, 16>},
    {{"aes256-cbc", "AES-256"}, Create<CbcCipher<AES>, 32>},
    {{"aes192-cbc", "AES-192"}, Create<CbcCipher<AES>, 24>},
    {{"aes128-cbc", "AES-128"}, Create<CbcCipher<AES>, 16>},
    {{"twofish-cbc", "Twofish"}, Create<CbcCipher<CryptoPP::Twofish>, 32>},
    {{"3des-cbc", "3DES", Allowed}, Create<CbcCipher<CryptoPP::DES_EDE3>, 24>},
    {{"none", "None", Allowed}, Create<CipherNone>, 0},
    {{"serpent256-cbc", "Serpent-256", Disabled}},
    {{"serpent192-cbc", "Serpent-192", Disabled}},
    {{"serpent128-cbc", "Serpent-128", Disabled}},
    {{"idea-cbc", "IDEA", Disabled}},
    {{"blowfish-cbc", "Blowfish", Disabled}, Create<CbcCipher<CryptoPP::Blowfish>, 16>},
    {{"arcfour", "RC4", Disabled}, Create<CipherRC4, 16>, 5},
    {{}, Create<CbcCipher<CryptoPP::DES>, 8>, 2},
    {{}, Create<SSH1::Cipher3DES>, 3},
    {{}, Create<SSH1::CipherBlowfish, 32>, 6},
};

}  // namespace

// Ignores whether an entry is disabled: "arcfour" gives a cipher, but "idea-cbc" gives null, as it
// has no create function. Rows without a name must be skipped before strcmp reads them.
std::unique_ptr<Cipher> CreateCipher(const char* name) {
  for (const CipherEntry& entry : kCiphers) {
    if (entry.create && entry.row.name && strcmp(entry.row.name, name) == 0) return entry.create();
  }
  return nullptr;
}

SSH::AlgorithmTable ListCiphers() {
  return ListRegistry(kCiphers);
}

// -1 has to be ruled out, as it would match the first entry without a number, AES-256-GCM. An
// entry with a number needs a create function, since it is called unchecked. Number 3 gives
// SSH1::Cipher3DES, not the cipher named "3des-cbc".
std::unique_ptr<Cipher> CreateCipherBySSH1Number(int number) {
  const auto* entry = std::ranges::find(kCiphers, number, &CipherEntry::ssh1Number);
  return entry != std::end(kCiphers) && number != kSSH2Only ? entry->create() : nullptr;
}

}  // namespace SSH2
