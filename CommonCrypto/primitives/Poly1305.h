// The one-time authenticator Poly1305 (RFC 8439, section 2.5).

#pragma once

#include <cstddef>
#include <cstdint>

struct Poly1305State {
  uint64_t r[2];    // the first half of the key, clamped
  uint64_t h[3];    // the accumulator, the lowest word first
  uint64_t pad[2];  // the second half of the key
  size_t leftover;  // bytes waiting in `buffer`
  uint8_t buffer[16];
};

// A key serves one message only.
void Poly1305Init(Poly1305State& state, const uint8_t key[32]);
void Poly1305Update(Poly1305State& state, const uint8_t* data, size_t length);

// Writes the tag and wipes what came from the key.
void Poly1305Final(Poly1305State& state, uint8_t tag[16]);

void Poly1305Auth(uint8_t tag[16], const uint8_t* data, size_t length, const uint8_t key[32]);

// Whether the tags are equal; how long it takes says nothing about them.
bool Poly1305Verify(const uint8_t a[16], const uint8_t b[16]);
