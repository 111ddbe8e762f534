#pragma once

#include <atomic>
#include <cassert>
#include <utility>

#include "Library/VUtils/objects/IUnknown.h"

// Implements IUnknown for a class that offers the interface T. For several interfaces, T is an
// empty class `Interface::<Class>` that inherits them all. A new object holds one reference: its
// creator's.
template <class T>
class VUnknown : public T {
 public:
  using T::T;
  VUnknown() = default;
  VUnknown(const VUnknown& other) : T(other) {}
  VUnknown& operator=(const VUnknown& other) {
    T::operator=(other);
    return *this;
  }

  uint32_t QueryInterface(const InterfaceId&, void** out) override {
    *out = nullptr;
    return kNoSuchInterface;
  }

  int64_t AddRef() override {
    const int64_t count = ++references_;
    assert(count > 1);  // at 0 the object was being destroyed; Release would do so again
    return count;
  }

  int64_t Release() override {
    const int64_t left = --references_;
    if (left > 0) return left;
    delete this;
    return 0;
  }

 private:
  std::atomic<int64_t> references_ = 1;
};
