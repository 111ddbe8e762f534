#pragma once

#include <type_traits>
#include <utility>

#include "Library/VUtils/objects/IUnknown.h"

// Owns one reference to an object, or none.
//
// Construction from a raw pointer adopts a reference that the caller already owns (a new object, or
// one that a function handed out counted). Retain() and assignment from a raw pointer add one.
template <class T>
class VUnknownPointer {
 public:
  VUnknownPointer() = default;
  explicit VUnknownPointer(T* adopted) : object_(adopted) {}
  VUnknownPointer(const VUnknownPointer& other) : object_(other.object_) { Add(object_); }
  VUnknownPointer(VUnknownPointer&& other) noexcept
      : object_(std::exchange(other.object_, nullptr)) {}
  template <class Derived>
  requires std::is_convertible_v<Derived*, T*> VUnknownPointer(VUnknownPointer<Derived> other)
      : object_(other.Detach()) {}
  ~VUnknownPointer() { Release(); }

  static VUnknownPointer Retain(T* object) {
    Add(object);
    return VUnknownPointer(object);
  }

  VUnknownPointer& operator=(T* object) {
    Add(object);
    Replace(object);
    return *this;
  }
  VUnknownPointer& operator=(const VUnknownPointer& other) { return *this = other.object_; }
  VUnknownPointer& operator=(VUnknownPointer&& other) noexcept {
    if (this != &other) Replace(std::exchange(other.object_, nullptr));
    return *this;
  }

  T* Get() const { return object_; }
  T* operator->() const { return object_; }
  T& operator*() const { return *object_; }
  explicit operator bool() const { return object_ != nullptr; }

  // Clears the pointer before it releases the object, whose destructor may use this pointer again.
  void Release() { Replace(nullptr); }

  // Hands the reference to the caller.
  T* Detach() { return std::exchange(object_, nullptr); }

  // For out parameters: releases the current object and returns the address of the pointer.
  T** Receive() {
    Release();
    return &object_;
  }

 private:
  static void Add(T* object) {
    if (object) object->AddRef();
  }
  void Replace(T* object) {
    T* old = std::exchange(object_, object);
    if (old) old->Release();
  }

  T* object_ = nullptr;
};

template <class T, class... Arguments>
VUnknownPointer<T> MakeObject(Arguments&&... arguments) {
  return VUnknownPointer<T>(new T(std::forward<Arguments>(arguments)...));
}

// QueryInterface for T::kInterfaceId; null when the object doesn't offer T.
template <class T>
VUnknownPointer<T> QueryFor(IUnknown* object) {
  void* face = nullptr;
  if (!object || object->QueryInterface(T::kInterfaceId, &face) != 0) return {};
  return VUnknownPointer<T>(static_cast<T*>(face));
}
