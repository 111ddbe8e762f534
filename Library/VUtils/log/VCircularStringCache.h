/*
 * Holds strings first in, first out; a reader loops over IsEmpty, GetOldest and RemoveOldest.
 */
#pragma once

#include <cstdint>
#include <deque>
#include <string>
#include <utility>

// A ring buffer of strings that counts those it has overwritten.
class VCircularStringCache {
 public:
  explicit VCircularStringCache(size_t capacity) : capacity_(capacity) {}

  // With capacity 2, pushing a, b and c leaves b and c and a lost count of 1. The capacity must be
  // at least 1, since 0 would pop from an empty deque.
  void Push(std::wstring text) {
    if (strings_.size() == capacity_) {
      strings_.pop_front();
      ++lost_;
    }
    strings_.push_back(std::move(text));
  }
  bool IsEmpty() const { return strings_.empty(); }
  size_t GetCount() const { return strings_.size(); }
  // Needs a string to be there, as RemoveOldest does, which also ends the life of this reference.
  const std::wstring& GetOldest() const { return strings_.front(); }
  void RemoveOldest() { strings_.pop_front(); }
  uint64_t GetLostCount() const { return lost_; }

  void Clear() {
    strings_.clear();
    lost_ = 0;
  }

 private:
  size_t capacity_;
  std::deque<std::wstring> strings_;
  uint64_t lost_ = 0;
};
