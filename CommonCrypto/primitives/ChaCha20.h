// The ChaCha20 stream cipher in its first published layout: a 64-bit block counter and a 64-bit
// nonce. (RFC 8439 divides the same 128 bits into 32 and 96.)

#pragma once

#include <cstddef>
#include <cstdint>

// One stream. ChaCha20KeySetup comes first, then ChaCha20SetNonce before each message.
struct ChaCha20State {
  // The most key stream that is made in one go.
  static constexpr size_t kMaxBatch = 1024;

  ~ChaCha20State();

  uint32_t input[16] = {};       // 0-3 constant, 4-11 key, 12-13 counter (low first), 14-15 nonce
  uint8_t keystream[kMaxBatch];  // the last batch
  size_t available = 0;          // unused bytes at the end of `keystream`
};

// Leaves counter and nonce as they are. `keyLength` is 32; any other value takes the first 16 bytes
// as a short key.
void ChaCha20KeySetup(ChaCha20State& state, const uint8_t* key, size_t keyLength);

// Starts the stream of `nonce` at block 0.
void ChaCha20SetNonce(ChaCha20State& state, const uint8_t nonce[8]);

// Continues at the start of block `counter`.
void ChaCha20SetCounter(ChaCha20State& state, uint64_t counter);

// XORs the next `length` bytes of key stream. `in` and `out` may be the same buffer. However a
// message is divided over calls, the result is the same.
void ChaCha20Crypt(ChaCha20State& state, const uint8_t* in, uint8_t* out, size_t length);
