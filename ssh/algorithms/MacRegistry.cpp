// Creates MACs by wire name from one table, which also supplies the list of MACs for the algorithm
// tables. A new object knows its key length and whether it is encrypt-then-MAC, but SetKey must
// come before the first Compute. Each Compute then handles one whole packet. The macro must come
// before the Crypto++ headers, which provide the namespace Weak, needed here for MD5, only if it
// is defined.
#define CRYPTOPP_ENABLE_NAMESPACE_WEAK 1
#include <cryptopp/hmac.h>
#include <cryptopp/md5.h>
#include <cryptopp/sha.h>
#include <string.h>

#include <cassert>
#include <optional>

#include "CommonCrypto/primitives/ByteOrder.h"
#include "CommonCrypto/primitives/Umac.h"
#include "ssh/algorithms/AlgorithmRegistries.h"

namespace SSH2 {

namespace {

using CryptoPP::SHA1;
using CryptoPP::SHA256;
using CryptoPP::SHA384;
using CryptoPP::SHA512;
using CryptoPP::Weak::MD5;
using enum SSH::Use;

// With a tag length of 0, Compute has nothing to write and leaves `tag` alone.
class MacNone final : public Mac {
 public:
  using Mac::Mac;
  size_t GetKeyLength() const override { return 0; }
  size_t GetTagLength() const override { return 0; }
  void SetKey(const uint8_t*, size_t) override {}
  void Compute(uint32_t, const uint8_t*, size_t, uint8_t*) override {}
};

// kTagLength may be less than the digest: "hmac-sha1-96" sends the first 12 of the 20 bytes of
// SHA-1.
template <class Hash, size_t kTagLength>
class Hmac final : public Mac {
 public:
  Hmac(bool encryptThenMac, size_t keyLength) : Mac(encryptThenMac), keyLength_(keyLength) {}

  size_t GetKeyLength() const override { return keyLength_; }
  size_t GetTagLength() const override { return kTagLength; }
  void SetKey(const uint8_t* key, size_t length) override { hmac_.SetKey(key, length); }
  void Compute(uint32_t sequence, const uint8_t* data, size_t length, uint8_t* tag) override {
    uint8_t number[4];
    // The number goes before the data in network byte order, so packet 1 begins with 00 00 00 01.
    StoreBig(number, sequence);
    hmac_.Update(number, sizeof number);
    hmac_.Update(data, length);
    // This also restarts the HMAC under the same key, ready for the next packet.
    hmac_.TruncatedFinal(tag, kTagLength);
  }

 private:
  const size_t keyLength_;
  CryptoPP::HMAC<Hash> hmac_;
};

template <class Code>
class MacUmac final : public Mac {
 public:
  using Mac::Mac;
  size_t GetKeyLength() const override { return 16; }
  size_t GetTagLength() const override { return Code::kSize; }
  void SetKey(const uint8_t* key, [[maybe_unused]] size_t length) override {
    assert(length == GetKeyLength());
    // The key goes to the constructor, so a new key means a new object. Before the first one,
    // code_ is empty and Compute must not be called.
    code_.emplace(key);
  }
  void Compute(uint32_t sequence, const uint8_t* data, size_t length, uint8_t* tag) override {
    uint8_t nonce[8];
    // Widens the number to 8 bytes, of which the first four are zero.
    StoreBig<uint64_t>(nonce, sequence);
    code_->Update(data, length);
    code_->Final(tag, nonce);
  }

 private:
  std::optional<Code> code_;
};

struct Options {
  bool encryptThenMac;
  bool shortSha1Key;
};

// Takes the same options as CreateHmac to fit the table's function pointer, though shortSha1Key
// has no effect here.
template <class Class>
std::unique_ptr<Mac> Create(Options options) {
  return std::make_unique<Class>(options.encryptThenMac);
}

template <class Hash, size_t kTagLength = Hash::DIGESTSIZE>
std::unique_ptr<Mac> CreateHmac(Options options) {
  // Shortens the key from 20 to 16 bytes for all SHA-1 rows, including the truncated and the
  // encrypt-then-MAC one. Other hashes keep a key as long as their digest, such as 32 bytes for
  // SHA-256.
  const bool isShort = options.shortSha1Key && std::is_same_v<Hash, SHA1>;
  return std::make_unique<Hmac<Hash, kTagLength>>(options.encryptThenMac,
                                                  isShort ? 16 : Hash::DIGESTSIZE);
}

constexpr struct {
  SSH::AlgorithmRow row;
  std::unique_ptr<Mac> (*create)(Options options);
  // Has to be set by hand for each "-etm" row, as nothing derives it from the name.
  bool encryptThenMac = false;
} kMacs[] = {
    // the order of preference
    {{"umac-128-etm@openssh.com", "UMAC-128-EtM"}, Create<MacUmac<Umac128>>, true},
    {{"umac-64-etm@openssh.com", "UMAC-64-EtM"}, Create<MacUmac<Umac64>>, true},
    {{"hmac-sha2-512-etm@openssh.com", "SHA2-512-EtM"}, CreateHmac<SHA512>, true},
    {{"hmac-sha2-256-etm@openssh.com", "SHA2-256-EtM"}, CreateHmac<SHA256>, true},
    {{"hmac-sha1-etm@openssh.com", "SHA1-EtM"}, CreateHmac<SHA1>, true},
    {{"umac-128@openssh.com", "UMAC-128"}, Create<MacUmac<Umac128>>},
    {{"umac-64@openssh.com", "UMAC-64"}, Create<MacUmac<Umac64>>},
    {{"hmac-sha2-512", "SHA2-512"}, CreateHmac<SHA512>},
    {{"hmac-sha2-384"}, CreateHmac<SHA384>},  // never offered
    {{"hmac-sha2-256", "SHA2-256"}, CreateHmac<SHA256>},
    {{"hmac-sha1", "SHA1"}, CreateHmac<SHA1>},
    {{"hmac-md5", "MD5", Allowed}, CreateHmac<MD5>},
    {{"hmac-sha1-96", "SHA1-96", Allowed}, CreateHmac<SHA1, 12>},
    {{"hmac-md5-96", "MD5-96", Allowed}, CreateHmac<MD5, 12>},
    {{"none", "None", Allowed}, Create<MacNone>},
};

}  // namespace

// Null for an unknown name. Rows that are never offered, such as "hmac-sha2-384", can still be
// created.
std::unique_ptr<Mac> CreateMac(const char* name, bool shortSha1Key) {
  for (const auto& entry : kMacs) {
    // Each row needs a name, because strcmp gets it unchecked.
    if (strcmp(entry.row.name, name) == 0)
      return entry.create({entry.encryptThenMac, shortSha1Key});
  }
  return nullptr;
}

SSH::AlgorithmTable ListMacs() {
  return ListRegistry(kMacs);
}

}  // namespace SSH2
