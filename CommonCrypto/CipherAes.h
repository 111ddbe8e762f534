#pragma once

#include <cryptopp/cryptlib.h>

#include <cstdint>
#include <memory>

namespace CryptUtils {

enum class CipherDirection { Encrypt, Decrypt };

// AES in CBC mode over one stream of data, which may come in pieces.
class CipherAes {
 public:
  static constexpr size_t kBlockSize = 16;

  // keyLength is 16, 24 or 32.
  CipherAes(CipherDirection direction, const uint8_t* key, size_t keyLength,
            const uint8_t iv[kBlockSize]);
  ~CipherAes();

  // `length` is a multiple of the block size. `in` and `out` may be the same buffer.
  void ProcessBlocks(uint8_t* out, const uint8_t* in, size_t length);

  struct Progress {
    size_t written = 0;
    size_t consumed = 0;
  };
  // Takes any number of bytes and keeps an unfinished block for the next call. Bytes whose result
  // doesn't fit into `room` aren't consumed, and none are if `room` is less than a block. No
  // program calls this yet.
  Progress Process(uint8_t* out, size_t room, const uint8_t* in, size_t length);

  size_t GetBufferedCount() const { return buffered_; }

 private:
  std::unique_ptr<CryptoPP::SymmetricCipher> cipher_;
  uint8_t partial_[kBlockSize];
  size_t buffered_ = 0;
};

// The bytes of key that "aes128-cbc", "aes192-cbc" or "aes256-cbc" takes; 0 for any other name.
size_t GetCipherKeyLength(const char* name);

// Null for a name that isn't one of those. No program calls this yet.
std::unique_ptr<CipherAes> CreateCipher(const char* name, CipherDirection direction,
                                        const uint8_t* key,
                                        const uint8_t iv[CipherAes::kBlockSize]);

}  // namespace CryptUtils
