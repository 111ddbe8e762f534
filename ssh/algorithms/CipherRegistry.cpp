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

template <class Class, size_t... kKeyLength>
std::unique_ptr<Cipher> Create() {
  return std::make_unique<Class>(kKeyLength...);
}

constexpr int kSSH2Only = -1;

constexpr struct Entry {
  const char* name;  // null: SSH-1 only
  int ssh1Number;
  std::unique_ptr<Cipher> (*create)();
} kCiphers[] = {
    {"aes256-gcm@openssh.com", kSSH2Only, Create<CipherAesGcm, 32>},
    {"aes128-gcm@openssh.com", kSSH2Only, Create<CipherAesGcm, 16>},
    {"chacha20-poly1305@openssh.com", kSSH2Only, Create<CipherChaCha20Poly1305>},
    {"aes256-ctr", kSSH2Only, Create<CtrCipher<AES>, 32>},
    {"aes192-ctr", kSSH2Only, Create<CtrCipher<AES>, 24>},
    {"aes128-ctr", kSSH2Only, Create<CtrCipher<AES>, 16>},
    {"aes256-cbc", kSSH2Only, Create<CbcCipher<AES>, 32>},
    {"aes192-cbc", kSSH2Only, Create<CbcCipher<AES>, 24>},
    {"aes128-cbc", kSSH2Only, Create<CbcCipher<AES>, 16>},
    {"twofish-cbc", kSSH2Only, Create<CbcCipher<CryptoPP::Twofish>, 32>},
    {"3des-cbc", kSSH2Only, Create<CbcCipher<CryptoPP::DES_EDE3>, 24>},
    {"none", 0, Create<CipherNone>},
    {"blowfish-cbc", kSSH2Only, Create<CbcCipher<CryptoPP::Blowfish>, 16>},
    {"arcfour", 5, Create<CipherRC4, 16>},
    {nullptr, 2, Create<CbcCipher<CryptoPP::DES>, 8>},
    {nullptr, 3, Create<SSH1::Cipher3DES>},
    {nullptr, 6, Create<SSH1::CipherBlowfish, 32>},
};

}  // namespace

std::unique_ptr<Cipher> CreateCipher(const char* name) {
  for (const Entry& entry : kCiphers) {
    if (entry.name && strcmp(entry.name, name) == 0) return entry.create();
  }
  return nullptr;
}

std::unique_ptr<Cipher> CreateCipherBySSH1Number(int number) {
  const auto* entry = std::ranges::find(kCiphers, number, &Entry::ssh1Number);
  return entry != std::end(kCiphers) && number != kSSH2Only ? entry->create() : nullptr;
}

}  // namespace SSH2
