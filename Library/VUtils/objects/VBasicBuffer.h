#pragma once

#include <cstdint>
#include <memory>

#include "Library/VUtils/objects/IBuffer.h"
#include "Library/VUtils/objects/VUnknown.h"

// IBuffer on the heap. A secure one is zeroed before its memory is freed, also when it grows.
// It grows to exactly what is asked: callers that know of more to come say so with `extra`.
class VBasicBuffer : public VUnknown<IBuffer> {
 public:
  explicit VBasicBuffer(size_t capacity, bool secure = false);
  VBasicBuffer(const void* data, size_t size, bool secure = false);
  ~VBasicBuffer() override;
  VBasicBuffer(const VBasicBuffer&) = delete;
  VBasicBuffer& operator=(const VBasicBuffer&) = delete;

  void* GetData() override { return data_.get(); }
  const void* GetData() const override { return data_.get(); }
  size_t GetCapacity() const override { return capacity_; }
  size_t GetDataLength() const override { return length_; }
  void SetDataLength(size_t length) override;
  void* Append(const void* data, size_t length, size_t extra = 0) override;

  void AppendString(const char* text);  // no program calls this yet
  // No program calls this yet.
  void AppendChars(const char* chars, size_t count, size_t extra = 0);

 private:
  std::unique_ptr<uint8_t[]> data_;
  size_t capacity_;
  size_t length_ = 0;
  const bool secure_;
};
