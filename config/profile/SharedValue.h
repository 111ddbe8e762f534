#pragma once

#include <memory>
#include <utility>

// A T whose copies share it until one of them is changed. The configuration is copied for each
// session with a sub-configuration, and some of its values have thousands of entries.
template <class T>
class SharedValue {
 public:
  explicit SharedValue(T value = T()) : value_(std::make_shared<T>(std::move(value))) {}

  const T& operator*() const { return *value_; }
  const T* operator->() const { return value_.get(); }
  T& Change() {
    if (value_.use_count() > 1) value_ = std::make_shared<T>(*value_);
    return *value_;
  }

  bool operator==(const SharedValue& other) const {
    return value_ == other.value_ || *value_ == *other.value_;
  }

 private:
  std::shared_ptr<T> value_;
};
