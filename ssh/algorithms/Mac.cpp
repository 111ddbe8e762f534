/*
 * Checks a tag by computing it anew and comparing as many bytes as GetTagLength says.
 */
#include "ssh/algorithms/Mac.h"

#include <cryptopp/misc.h>

#include <cassert>

namespace SSH2 {

bool Mac::Verify(uint32_t sequence, const uint8_t* data, size_t length, const uint8_t* tag) {
  uint8_t expected[kLongestTag];
  assert(GetTagLength() <= sizeof expected);
  Compute(sequence, data, length, expected);
  return CryptoPP::VerifyBufsEqual(expected, tag, GetTagLength());
}

}  // namespace SSH2
