// Words of 32 or 64 bits as they stand in a byte stream, at any address.

#pragma once

#include <bit>
#include <cstdint>
#include <cstring>

// Copies words with memcpy, so that no address needs alignment, and swaps the bytes when `kOrder`
// isn't the machine's own. Storing is built on loading, and the Little and Big forms just fix the
// order.
template <std::endian kOrder, typename Word>
Word LoadWord(const void* bytes) {
  Word word;
  std::memcpy(&word, bytes, sizeof word);
  if constexpr (kOrder == std::endian::native) return word;
  return sizeof word == 8 ? __builtin_bswap64(word) : __builtin_bswap32(word);
}

template <std::endian kOrder, typename Word>
void StoreWord(void* bytes, Word word) {
  // Swapping is its own inverse, so loading the word from itself arranges its bytes for the
  // stream.
  word = LoadWord<kOrder, Word>(&word);
  std::memcpy(bytes, &word, sizeof word);
}

template <typename Word>
Word LoadLittle(const void* bytes) {
  return LoadWord<std::endian::little, Word>(bytes);
}

template <typename Word>
Word LoadBig(const void* bytes) {
  return LoadWord<std::endian::big, Word>(bytes);
}

template <typename Word>
void StoreLittle(void* bytes, Word word) {
  StoreWord<std::endian::little>(bytes, word);
}

template <typename Word>
void StoreBig(void* bytes, Word word) {
  StoreWord<std::endian::big>(bytes, word);
}
