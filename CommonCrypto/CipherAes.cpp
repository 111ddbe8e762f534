/*
 * Runs AES-CBC through Crypto++ over a stream of bytes. The constructor picks the Crypto++ object
 * for the direction, and that object carries the chaining from call to call, so pieces must arrive
 * in stream order. ProcessBlocks passes whole blocks straight on, while Process also keeps a block
 * that is split between calls. CreateCipher turns a cipher name into a key length and builds the
 * object from it.
 */
#include "CommonCrypto/CipherAes.h"

#include <cryptopp/aes.h>
#include <cryptopp/modes.h>
#include <string.h>

#include <algorithm>
#include <string_view>

namespace CryptUtils {

CipherAes::CipherAes(CipherDirection direction, const uint8_t* key, size_t keyLength,
                     const uint8_t iv[kBlockSize]) {
  using Mode = CryptoPP::CBC_Mode<CryptoPP::AES>;
  if (direction == CipherDirection::Encrypt) {
    cipher_ = std::make_unique<Mode::Encryption>(key, keyLength, iv);
  } else {
    cipher_ = std::make_unique<Mode::Decryption>(key, keyLength, iv);
  }
}

CipherAes::~CipherAes() {
  // An unfinished block may still be here, and when encrypting it is plain text.
  explicit_bzero(partial_, sizeof partial_);
}

void CipherAes::ProcessBlocks(uint8_t* out, const uint8_t* in, size_t length) {
  cipher_->ProcessData(out, in, length);
}

CipherAes::Progress CipherAes::Process(uint8_t* out, size_t room, const uint8_t* in,
                                       size_t length) {
  if (room < kBlockSize) return {};
  Progress progress;
  if (buffered_ > 0) {
    // With 10 bytes kept and 20 arriving, 6 complete the block; with 3 arriving, the block stays
    // open and nothing is written.
    const size_t missing = std::min(kBlockSize - buffered_, length);
    memcpy(partial_ + buffered_, in, missing);
    buffered_ += missing;
    progress.consumed = missing;
    if (buffered_ < kBlockSize) return progress;
    ProcessBlocks(out, partial_, kBlockSize);
    buffered_ = 0;
    progress.written = kBlockSize;
  }

  const size_t left = length - progress.consumed;
  const size_t leftRoom = room - progress.written;
  // With 50 bytes left and room for 40, 32 are processed. The other 18 stay unconsumed, and the
  // caller passes them again.
  const size_t whole = std::min(left, leftRoom) / kBlockSize * kBlockSize;
  ProcessBlocks(out + progress.written, in + progress.consumed, whole);
  progress.written += whole;
  progress.consumed += whole;
  if (left > leftRoom) return progress;

  // Here the room covered all the input, so less than a block remains and fits into partial_.
  buffered_ = left - whole;
  memcpy(partial_, in + progress.consumed, buffered_);
  progress.consumed += buffered_;
  return progress;
}

size_t GetCipherKeyLength(const char* name) {
  static constexpr struct {
    std::string_view name;
    size_t keyLength;
  } kCiphers[] = {{"aes128-cbc", 16}, {"aes192-cbc", 24}, {"aes256-cbc", 32}};
  for (const auto& cipher : kCiphers) {
    if (cipher.name == name) return cipher.keyLength;
  }
  return 0;
}

std::unique_ptr<CipherAes> CreateCipher(const char* name, CipherDirection direction,
                                        const uint8_t* key,
                                        const uint8_t iv[CipherAes::kBlockSize]) {
  const size_t keyLength = GetCipherKeyLength(name);
  if (keyLength == 0) return nullptr;
  return std::make_unique<CipherAes>(direction, key, keyLength, iv);
}

}  // namespace CryptUtils
