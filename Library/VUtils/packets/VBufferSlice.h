#pragma once

#include <stdexcept>

#include "Library/VUtils/objects/IBuffer.h"
#include "Library/VUtils/objects/VUnknown.h"
#include "Library/VUtils/objects/VUnknownPointer.h"

// A fixed range of another buffer, to which it holds a reference. It can't be appended to.
class VBufferSlice final : public VUnknown<IBuffer> {
 public:
  VBufferSlice(IBuffer* whole, size_t offset, size_t length)
      : whole_(VUnknownPointer<IBuffer>::Retain(whole)),
        offset_(offset),
        capacity_(length),
        length_(length) {}

  void* GetData() override { return static_cast<char*>(whole_->GetData()) + offset_; }
  const void* GetData() const override {
    return static_cast<const char*>(whole_->GetData()) + offset_;
  }
  size_t GetCapacity() const override { return capacity_; }
  size_t GetDataLength() const override { return length_; }
  void SetDataLength(size_t length) override {
    if (length > capacity_) throw std::overflow_error("SetDataLength");
    length_ = length;
  }
  void* Append(const void*, size_t, size_t) override { return nullptr; }

 private:
  const VUnknownPointer<IBuffer> whole_;
  const size_t offset_;
  const size_t capacity_;
  size_t length_;
};
