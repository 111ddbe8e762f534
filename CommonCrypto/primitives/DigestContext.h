// Digests and message authentication codes behind one interface, chosen by a type code.
// No program uses this yet, only its tests.

#pragma once

#include <cstddef>

enum DigestType {
  kDigestMd4 = 1,
  kDigestMd5 = 2,
  kDigestSha1 = 3,
  kDigestUmac64 = 4,
  kDigestUmac128 = 5,
};

struct DigestContext;

// UMAC takes a key of 16 bytes, the others none. Answers 0, or -1 for an unknown type or a missing
// key. `*context` then still holds a context, to be freed like any other, that takes no data and
// gives no digest; only when memory ran out is it null.
int DigestContextCreate(DigestContext** context, int type, const unsigned char* key);

// Drops the message so far. The key stays.
int DigestContextReset(DigestContext* context);

int DigestContextUpdate(DigestContext* context, const void* data, size_t length);

// Writes the digest, sets `*length` from the room in `out` to the digest's size, and begins another
// message. UMAC takes a nonce of 8 bytes, never the same twice under one key. -1, with nothing
// changed, when the room is too small or the nonce missing.
int DigestContextFinal(DigestContext* context, unsigned char* out, size_t* length,
                       const unsigned char* nonce);

void DigestContextFree(DigestContext* context);
