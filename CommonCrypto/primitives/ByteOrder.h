// Words as they stand in a byte stream, at any address.

#pragma once

#include <bit>
#include <cstdint>
#include <cstring>

template <std::endian kOrder, typename Word>
constexpr Word SwapToNative(Word word) {
  if constexpr (kOrder == std::endian::native) return word;
  if constexpr (sizeof(Word) == 4) return __builtin_bswap32(word);
  if constexpr (sizeof(Word) == 8) return __builtin_bswap64(word);
}

template <typename Word>
Word LoadLittle(const void* bytes) {
  Word word;
  std::memcpy(&word, bytes, sizeof word);
  return SwapToNative<std::endian::little>(word);
}

template <typename Word>
Word LoadBig(const void* bytes) {
  Word word;
  std::memcpy(&word, bytes, sizeof word);
  return SwapToNative<std::endian::big>(word);
}

template <typename Word>
void StoreLittle(void* bytes, Word word) {
  word = SwapToNative<std::endian::little>(word);
  std::memcpy(bytes, &word, sizeof word);
}

template <typename Word>
void StoreBig(void* bytes, Word word) {
  word = SwapToNative<std::endian::big>(word);
  std::memcpy(bytes, &word, sizeof word);
}
