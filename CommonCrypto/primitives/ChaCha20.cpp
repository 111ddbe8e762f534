/*
 * Makes a stream of any length out of kernels that work in whole batches. ChaCha20Crypt first uses
 * up the key stream left from the last call, then has the fastest kernel go straight from `in` to
 * `out`, and finally makes one batch in the state for the tail. What the tail leaves over waits
 * there, counted by `available`; setting a key, nonce or counter drops it.
 */
#include "CommonCrypto/primitives/ChaCha20.h"

#include <string.h>

#include <algorithm>
#include <cassert>

#include "CommonCrypto/primitives/ByteOrder.h"
#include "CommonCrypto/primitives/ChaCha20Kernels.h"

ChaCha20State::~ChaCha20State() {
  explicit_bzero(this, sizeof *this);
}

void ChaCha20KeySetup(ChaCha20State& state, const uint8_t* key, size_t keyLength) {
  const bool isLong = keyLength == 32;
  const char* constant = isLong ? "expand 32-byte k" : "expand 16-byte k";
  // A short key fills both halves of the key words.
  const uint8_t* secondHalf = isLong ? key + 16 : key;
  for (size_t i = 0; i < 4; ++i) {
    state.input[i] = LoadLittle<uint32_t>(constant + 4 * i);
    state.input[4 + i] = LoadLittle<uint32_t>(key + 4 * i);
    state.input[8 + i] = LoadLittle<uint32_t>(secondHalf + 4 * i);
  }
  state.available = 0;
}

void ChaCha20SetNonce(ChaCha20State& state, const uint8_t nonce[8]) {
  state.input[14] = LoadLittle<uint32_t>(nonce);
  state.input[15] = LoadLittle<uint32_t>(nonce + 4);
  ChaCha20SetCounter(state, 0);
}

void ChaCha20SetCounter(ChaCha20State& state, uint64_t counter) {
  state.input[12] = static_cast<uint32_t>(counter);
  state.input[13] = static_cast<uint32_t>(counter >> 32);
  state.available = 0;
}

void ChaCha20Crypt(ChaCha20State& state, const uint8_t* in, uint8_t* out, size_t length) {
  const auto useKeystream = [&] {
    // Unused bytes sit at the end whatever the batch size: with 54 left, the next one is 54 before
    // the end.
    const uint8_t* key = std::end(state.keystream) - state.available;
    const size_t count = std::min(state.available, length);
    size_t i = 0;
    for (; i + 8 <= count; i += 8) {
      StoreLittle(out + i, LoadLittle<uint64_t>(in + i) ^ LoadLittle<uint64_t>(key + i));
    }
    for (; i < count; ++i) out[i] = in[i] ^ key[i];
    in += count, out += count, length -= count, state.available -= count;
  };

  useKeystream();
  if (length == 0) return;

  const auto kernels = ChaCha20Kernels();
  const ChaCha20Kernel& fast = kernels.front();
  // With 1100 bytes and a batch of 256, 1024 go here. The other 76 exceed one block, so another
  // 256 are made and 180 stay available.
  const size_t whole = length - length % fast.batch;
  fast.crypt(state.input, in, out, whole);
  in += whole, out += whole, length -= whole;
  if (length == 0) return;

  // Most short texts, such as a packet's length, need one block only.
  const ChaCha20Kernel& last = length <= kernels.back().batch ? kernels.back() : fast;
  assert(last.batch <= sizeof state.keystream);
  uint8_t* keystream = std::end(state.keystream) - last.batch;
  // XORed onto zeros, the key stream comes out bare.
  memset(keystream, 0, last.batch);
  last.crypt(state.input, keystream, keystream, last.batch);
  state.available = last.batch;
  useKeystream();
}
