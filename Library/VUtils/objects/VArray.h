#pragma once

#include <cstddef>
#include <utility>
#include <vector>

// The suite's list of values. Elements are read and written by index, below GetCount().
template <class T>
class VArray {
 public:
  // An element of this same array may be added again.
  void Add(const T& item) { items_.push_back(item); }
  void Add(T&& item) { items_.push_back(std::move(item)); }
  void RemoveAt(size_t index) { items_.erase(items_.begin() + static_cast<ptrdiff_t>(index)); }
  void RemoveAll() { items_.clear(); }
  void SetCapacity(size_t count) { items_.reserve(count); }

  size_t GetCount() const { return items_.size(); }
  bool IsEmpty() const { return items_.empty(); }
  T& operator[](size_t index) { return items_[index]; }
  const T& operator[](size_t index) const { return items_[index]; }

  auto begin() { return items_.begin(); }
  auto end() { return items_.end(); }
  auto begin() const { return items_.begin(); }
  auto end() const { return items_.end(); }

 private:
  std::vector<T> items_;
};
