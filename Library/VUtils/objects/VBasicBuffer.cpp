#include "Library/VUtils/objects/VBasicBuffer.h"

#include <cstring>
#include <new>
#include <stdexcept>
#include <utility>

VBasicBuffer::VBasicBuffer(size_t capacity, bool secure)
    : data_(capacity ? new uint8_t[capacity] : nullptr), capacity_(capacity), secure_(secure) {}

VBasicBuffer::VBasicBuffer(const void* data, size_t size, bool secure)
    : VBasicBuffer(size, secure) {
  if (size) memcpy(data_.get(), data, size);
  length_ = size;
}

VBasicBuffer::~VBasicBuffer() {
  if (secure_ && capacity_) explicit_bzero(data_.get(), capacity_);
}

void VBasicBuffer::SetDataLength(size_t length) {
  if (length > capacity_) throw std::overflow_error("SetDataLength");
  length_ = length;
}

void* VBasicBuffer::Append(const void* data, size_t length, size_t extra) {
  const size_t room = capacity_ - length_;
  std::unique_ptr<uint8_t[]> old;  // lives until the end: `data` may lie in it
  const size_t oldCapacity = capacity_;
  if (room < length || (length == 0 && room < extra)) {
    if (extra > SIZE_MAX - length || length + extra > SIZE_MAX - length_) throw std::bad_alloc();
    const size_t capacity = length_ + length + extra;
    old = std::exchange(data_, std::make_unique_for_overwrite<uint8_t[]>(capacity));
    capacity_ = capacity;  // only now: the allocation may throw
    if (length_) memcpy(data_.get(), old.get(), length_);
  }
  uint8_t* place = data_.get() + length_;
  if (data && length) memmove(place, data, length);
  length_ += length;
  if (old && secure_) explicit_bzero(old.get(), oldCapacity);
  return place;
}

void VBasicBuffer::AppendString(const char* text) {
  Append(text, strlen(text));
}

void VBasicBuffer::AppendChars(const char* chars, size_t count, size_t extra) {
  Append(chars, count, extra);
}
