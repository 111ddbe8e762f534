#include "keyassist/ssh1/transport/Deattack.h"

#include <algorithm>
#include <map>

#include "CommonCrypto/primitives/ByteOrder.h"
#include "CommonCrypto/primitives/Crc32.h"

namespace SSH1::Deattack {

// A block's pattern has a 1 where the block stands and zeros elsewhere. The CRC is linear, so that
// of a pattern is the sum of one term for each place, and a single pass gives those of all blocks.
// A pass for each repeated block would let one packet cost seconds.
bool Detect(std::span<const uint8_t> encrypted) {
  constexpr size_t kBlockSize = 8;
  constexpr uint8_t kPresent[kBlockSize] = {1}, kAbsent[kBlockSize] = {};
  std::map<uint64_t, uint32_t> crcByBlock;
  uint32_t term = Crc32Update(kPresent, kBlockSize, 0);  // of the last place; never 0
  for (size_t place = encrypted.size() / kBlockSize; place-- > 0;) {
    crcByBlock[LoadBig<uint64_t>(&encrypted[place * kBlockSize])] ^= term;
    term = Crc32Update(kAbsent, kBlockSize, term);
  }
  return std::ranges::any_of(crcByBlock, [](const auto& entry) { return entry.second == 0; });
}

}  // namespace SSH1::Deattack
