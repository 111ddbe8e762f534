#pragma once

#include <cassert>
#include <cstdint>

namespace SSH2 {

// How much a peer may make this process hold: what the windows of all his channels let him send
// before anybody has read it. The first channels get the windows that they want. The less is left,
// the smaller new windows become, but never so small that nothing moves.
class WindowBudget {
 public:
  // The size of a window, or of an enlargement, for which `wanted` bytes are asked.
  uint32_t Take(uint32_t wanted);
  void GiveBack(uint64_t bytes) {
    assert(bytes <= taken_);
    taken_ -= bytes;
  }

 private:
  uint64_t taken_ = 0;
};

}  // namespace SSH2
