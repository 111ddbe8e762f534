#pragma once

#include <cstdint>

// Names an interface for QueryInterface. The values never leave the process.
struct InterfaceId {
  uint32_t data1 = 0;
  uint16_t data2 = 0;
  uint16_t data3 = 0;
  uint8_t data4[8] = {};

  bool operator==(const InterfaceId&) const = default;
};

// No program calls this yet.
inline bool VIsEqualGuid(const InterfaceId& a, const InterfaceId& b) {
  return a == b;
}

// QueryInterface answers this when the object doesn't offer the interface.
inline constexpr uint32_t kNoSuchInterface = 0x80004002;

// The root of every interface: an object with a reference count that destroys itself when the last
// reference is released. Code that keeps a pointer beyond the call that brought it needs its own
// reference, which VUnknownPointer holds.
class IUnknown {
 public:
  virtual ~IUnknown() = default;

  // 0 with *out set to an interface pointer that carries a new reference, else kNoSuchInterface.
  virtual uint32_t QueryInterface(const InterfaceId& id, void** out) = 0;
  virtual int64_t AddRef() = 0;
  // The count after the call; at 0 the object is gone.
  virtual int64_t Release() = 0;
};
