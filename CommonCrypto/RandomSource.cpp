/*
 * Keeps one generator per process that stretches system randomness into ChaCha20 key stream. A
 * request takes the mutex, seeds the pool unless that is done, then copies stream out of it; seeds
 * and added entropy alike are hashed into the pool's key. A fork in the child, or dropping the
 * source, clears the seeded flag, so the next request seeds again. The Crypto++ adapter forwards
 * to the same object.
 */
#include "CommonCrypto/RandomSource.h"

#include <cryptopp/cryptlib.h>
#include <cryptopp/secblock.h>
#include <cryptopp/sha.h>
#include <pthread.h>
#include <string.h>

#include <algorithm>
#include <mutex>

#include "CommonCrypto/SystemRandom.h"
#include "CommonCrypto/primitives/ChaCha20.h"

namespace {

constexpr size_t kStreamKeySize = 32;

// ChaCha20 key stream made in advance. Each refill takes its first bytes as the next key and every
// byte is erased once it was handed out, so what the pool holds tells nothing of earlier output.
class KeystreamPool {
 public:
  ~KeystreamPool() { Wipe(); }

  // Hashing the old key together with the data keeps what the key already held. Dropping the
  // unused stream makes the very next output depend on the new data.
  void Mix(const void* data, size_t length) {
    CryptoPP::SHA256 hash;
    hash.Update(key_, kStreamKeySize);
    hash.Update(static_cast<const uint8_t*>(data), length);
    hash.Final(key_);
    available_ = 0;
  }

  void Generate(uint8_t* out, size_t length) {
    while (length > 0) {
      if (available_ == 0) Refill();
      // Unused bytes sit at the end: with 100 left and 40 wanted, copying starts 100 before the
      // end and 60 remain. Longer requests loop into a refill.
      uint8_t* next = std::end(bytes_) - available_;
      const size_t count = std::min(available_, length);
      memcpy(out, next, count);
      explicit_bzero(next, count);
      out += count, length -= count, available_ -= count;
    }
  }

  void Wipe() { explicit_bzero(this, sizeof *this); }

 private:
  void Refill() {
    ChaCha20State stream;
    ChaCha20KeySetup(stream, key_, kStreamKeySize);
    memset(bytes_, 0, sizeof bytes_);
    ChaCha20Crypt(stream, bytes_, bytes_, sizeof bytes_);
    // The cipher is set up afresh from the key on each refill, so without a new key here the same
    // stream would come again.
    memcpy(key_, bytes_, kStreamKeySize);
    explicit_bzero(bytes_, kStreamKeySize);
    available_ = sizeof bytes_ - kStreamKeySize;
  }

  uint8_t key_[kStreamKeySize] = {};
  uint8_t bytes_[ChaCha20State::kMaxBatch];
  size_t available_ = 0;  // unused bytes at the end of `bytes_`
};

class RandomSource final : public VUnknown<IRandomSource> {
 public:
  // Never destroyed: objects that die at exit may still need random bytes.
  static RandomSource& Instance() {
    static RandomSource& source = *new RandomSource;
    return source;
  }

  bool IsReady() {
    const std::lock_guard lock(mutex_);
    return SeedIfNeeded();
  }

  void Forget() {
    const std::lock_guard lock(mutex_);
    pool_.Wipe();
    seeded_ = false;
  }

  bool GenerateBlock(uint8_t* out, size_t length) override {
    const std::lock_guard lock(mutex_);
    if (!SeedIfNeeded()) return false;
    pool_.Generate(out, length);
    return true;
  }

  bool GenerateNonZeroBlock(uint8_t* out, size_t length) override {
    const std::lock_guard lock(mutex_);
    if (!SeedIfNeeded()) return false;
    pool_.Generate(out, length);
    // Redrawing only the zero bytes leaves the values 1 to 255 equally likely.
    for (uint8_t* byte = out; byte != out + length; ++byte) {
      while (*byte == 0) pool_.Generate(byte, 1);
    }
    return true;
  }

  bool Reseed(size_t bytes) override {
    const std::lock_guard lock(mutex_);
    return Seed(bytes);
  }

  bool IncorporateEntropy(const void* data, size_t length) override {
    const std::lock_guard lock(mutex_);
    if (!SeedIfNeeded()) return false;
    pool_.Mix(data, length);
    return true;
  }

 private:
  // A forked child would repeat its parent's bytes, so it starts unseeded. The fork takes the lock
  // first: if another thread held it then, the child could never take it.
  RandomSource()
      : followsForks_(pthread_atfork([] { Instance().mutex_.lock(); },
                                     [] { Instance().mutex_.unlock(); },
                                     [] {
                                       // The lock taken before the fork is still held here. The
                                       // pool needs no wipe, as the next seeding changes the key
                                       // and drops the inherited stream.
                                       Instance().seeded_ = false;
                                       Instance().mutex_.unlock();
                                     }) == 0) {}

  // The caller must hold the mutex, for Seed too; it isn't recursive, so neither locks it.
  bool SeedIfNeeded() { return seeded_ || Seed(kStreamKeySize); }

  bool Seed(size_t bytes) {
    if (!followsForks_) return false;
    // Reseed(8) still reads 32 bytes, Reseed(64) reads 64. If the read fails, pool and flag stay
    // untouched, so a source already seeded keeps working.
    CryptoPP::SecByteBlock seed(std::max(bytes, kStreamKeySize));
    if (!ReadSystemRandom(seed, seed.size())) return false;
    pool_.Mix(seed, seed.size());
    seeded_ = true;
    return true;
  }

  const bool followsForks_;
  std::mutex mutex_;
  bool seeded_ = false;
  KeystreamPool pool_;
};

class CryptoRng final : public CryptoPP::RandomNumberGenerator {
 public:
  bool CanIncorporateEntropy() const override { return true; }
  void IncorporateEntropy(const uint8_t* data, size_t length) override {
    Check(RandomSource::Instance().IncorporateEntropy(data, length));
  }
  void GenerateBlock(uint8_t* out, size_t length) override {
    Check(RandomSource::Instance().GenerateBlock(out, length));
  }

 private:
  // The overridden calls return void, so failure can only be reported by throwing.
  static void Check(bool succeeded) {
    if (succeeded) return;
    throw CryptoPP::Exception(CryptoPP::Exception::OTHER_ERROR, "the random source has no seed");
  }
};

}  // namespace

VUnknownPointer<IRandomSource> GetRandomSource() {
  RandomSource& source = RandomSource::Instance();
  if (!source.IsReady()) return {};
  return VUnknownPointer<IRandomSource>::Retain(&source);
}

CryptoPP::RandomNumberGenerator* GetCryptoRng() {
  static CryptoRng rng;
  return RandomSource::Instance().IsReady() ? &rng : nullptr;
}

void DropRandomSource() {
  RandomSource::Instance().Forget();
}
