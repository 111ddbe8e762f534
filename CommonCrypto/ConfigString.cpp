/*
 * Enciphers short texts into hexadecimal and back with two Blowfish passes under two keys. The
 * keys live in one process-wide block that GetKeys fills with random bytes on first use and
 * SetConfigStringKeys replaces, so that call must come before texts are exchanged with another
 * process. EncipherConfigString enciphers the padded text, then the text and its frames together;
 * DecipherConfigString undoes the passes in reverse order. BlockChain does each pass and hides the
 * differences between the modes.
 */
#include "CommonCrypto/ConfigString.h"

#include <cryptopp/secblock.h>
#include <string.h>

#include <span>

#include "CommonCrypto/WeakRandomSource.h"
#include "CommonCrypto/primitives/Blowfish.h"
#include "CommonCrypto/primitives/ByteOrder.h"
#include "Library/VUtils/system/VFile.h"
#include "Library/VUtils/text/Hex.h"

namespace {

constexpr size_t kBlowfishKeySize = 32;
constexpr size_t kBlockSize = 8;

// The plain text is enciphered with the inner key, put between two frames of random bytes, and
// enciphered again with the outer key.
constexpr size_t kFrameSize = 4;

// The outer key, then the inner one.
CryptoPP::SecByteBlock& GetKeys() {
  static CryptoPP::SecByteBlock keys = [] {
    CryptoPP::SecByteBlock own(2 * kBlowfishKeySize);
    // Without random bytes the block stays empty, which makes both directions fail until
    // SetConfigStringKeys succeeds. The initializer runs once, so this isn't tried again.
    if (!ReadSystemRandom(own, own.size())) own.resize(0);
    return own;
  }();
  return keys;
}

// Blowfish over whole blocks in place, from a zero initial vector.
class BlockChain {
 public:
  BlockChain(const uint8_t* key, ConfigStringMode mode)
      : isLittleEndian_(mode != ConfigStringMode::Default),
        isChained_(mode != ConfigStringMode::Blockwise) {
    cipher_.Expand0State({key, isChained_ ? 16u : 32u});
  }

  void Encrypt(std::span<uint8_t> data) {
    uint32_t left = 0, right = 0;
    for (size_t i = 0; i < data.size(); i += kBlockSize) {
      // Clearing the halves makes each block independent. Otherwise they still hold the previous
      // ciphertext, which is the chaining.
      if (!isChained_) left = right = 0;
      left ^= Load(&data[i]);
      right ^= Load(&data[i + 4]);
      cipher_.Encipher(left, right);
      Store(&data[i], left);
      Store(&data[i + 4], right);
    }
  }

  void Decrypt(std::span<uint8_t> data) {
    uint32_t lastLeft = 0, lastRight = 0;
    for (size_t i = 0; i < data.size(); i += kBlockSize) {
      // The coded words are kept because the block is overwritten in place, while the next one may
      // need them.
      const uint32_t codedLeft = Load(&data[i]), codedRight = Load(&data[i + 4]);
      uint32_t left = codedLeft, right = codedRight;
      cipher_.Decipher(left, right);
      Store(&data[i], left ^ lastLeft);
      Store(&data[i + 4], right ^ lastRight);
      if (isChained_) lastLeft = codedLeft, lastRight = codedRight;
    }
  }

 private:
  uint32_t Load(const uint8_t* bytes) const {
    return isLittleEndian_ ? LoadLittle<uint32_t>(bytes) : LoadBig<uint32_t>(bytes);
  }
  void Store(uint8_t* bytes, uint32_t word) const {
    if (isLittleEndian_) {
      StoreLittle(bytes, word);
    } else {
      StoreBig(bytes, word);
    }
  }

  const bool isLittleEndian_, isChained_;
  Blowfish cipher_;
};

template <class Unit>
VUnicodeString TakeUnits(std::span<const uint8_t> data) {
  VUnicodeString text(L"", StringMode::Secure);
  // Stops at the final zero or, without one, after the last whole unit, so padding behind the zero
  // stays out of the text.
  for (size_t i = 0; i + sizeof(Unit) <= data.size(); i += sizeof(Unit)) {
    const auto unit = LoadLittle<Unit>(&data[i]);
    if (unit == 0) break;
    text += static_cast<wchar_t>(unit);
  }
  return text;
}

VUnicodeString TakeLocaleText(std::span<const uint8_t> data) {
  const auto* text = reinterpret_cast<const char*>(data.data());
  return VUnicodeString(text, strnlen(text, data.size()), StringMode::Secure);
}

}  // namespace

bool SetConfigStringKeys(const wchar_t* path) {
  VFile file;
  CryptoPP::SecByteBlock keys(2 * kBlowfishKeySize);
  size_t count;
  if (!file.Open(path, kReadData, FileDisposition::OpenExisting)) return false;
  if (!file.Read(keys, keys.size(), &count)) return false;
  if (count < keys.size()) {
    VSetLastError(msg::EndOfFile);
    return false;
  }
  // Reached only after a full read, so a missing or short file leaves the earlier keys in use.
  GetKeys() = keys;
  return true;
}

bool EncipherConfigString(VUnicodeString& out, std::wstring_view plain, IRandomSource* source,
                          ConfigStringMode mode) {
  const auto& keys = GetKeys();
  if (keys.empty()) return false;

  // Random bytes first: what the text and its final zero leave of them is padding and frame.
  const size_t textSize = 4 * (plain.size() + 1);
  // Adds 8 bytes when the size is already a multiple of 8, else fills the block. Three characters
  // need 16 bytes and get 24; four need 20 and also get 24. With both frames that makes 32.
  const size_t paddedSize = textSize + kBlockSize - textSize % kBlockSize;
  CryptoPP::SecByteBlock data(kFrameSize + paddedSize + kFrameSize);
  VWeakRandomSource systemSource;
  if (!(source ? source : &systemSource)->GenerateBlock(data, data.size())) return false;
  uint8_t* unit = data + kFrameSize;
  for (const wchar_t ch : plain) StoreLittle(unit, static_cast<uint32_t>(ch)), unit += 4;
  StoreLittle(unit, uint32_t{0});

  // The order matters: the outer pass covers the frames, too, and since these are 4 bytes long,
  // its blocks straddle those of the inner pass.
  BlockChain(keys + kBlowfishKeySize, mode).Encrypt({data + kFrameSize, paddedSize});
  BlockChain(keys, mode).Encrypt({data.data(), data.size()});
  out = VUnicodeString(L"l") + VBytesToHex(data, data.size(), hex_flags::kNoColons);
  return true;
}

VUnicodeString DecipherConfigString(std::wstring_view text, ConfigStringMode mode) {
  // Neither letter is a hexadecimal digit, so the prefix can't be mistaken for data.
  const wchar_t width = text.starts_with(L'l') || text.starts_with(L'u') ? text.front() : 0;
  if (width) text.remove_prefix(1);
  text.remove_suffix(text.size() % 2);

  const auto& keys = GetKeys();
  CryptoPP::SecByteBlock data(text.size() / 2);
  // More than the two frames must be there, else the size of the inner span would be zero or wrap
  // around.
  if (keys.empty() || data.size() <= 2 * kFrameSize || data.size() % kBlockSize != 0) return {};
  if (!VHexToBytes(text, data)) return {};

  const std::span<uint8_t> inner(data + kFrameSize, data.size() - 2 * kFrameSize);
  BlockChain(keys, mode).Decrypt({data.data(), data.size()});
  BlockChain(keys + kBlowfishKeySize, mode).Decrypt(inner);
  if (width == L'l') return TakeUnits<uint32_t>(inner);
  if (width == L'u') return TakeUnits<uint16_t>(inner);
  return TakeLocaleText(inner);
}
