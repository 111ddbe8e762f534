#pragma once

#include <utility>

#include "config/profile/VProfileData.h"
#include "config/profile/VProfileForms.h"

// An item that holds a T. Code that reads the configuration uses it as a `const T&`:
//
//   if (config.KeepAlive) ...
//   Bind(config.Port);
//   Run(config.UserShell->c_str());
//
// Form says how a T is written in the configuration file and kept in the settings store. It has, as
// const member functions where it can:
//
//   bool ParseValue(T& out, const VString& text, IParser& parser, IReportMessageParams& report);
//   bool ReadValue(VProfileKey& key, const wchar_t* name, T& out);
//   bool WriteValue(VProfileKey& key, const wchar_t* name, const T& value);  // or T& value
//
// `out` begins as a copy of the item's value. If they answer false, the item keeps its value.
template <class T, class Form>
class VProfile2 : public VProfileData {
 public:
  explicit VProfile2(const wchar_t* name = L"", T value = T(), Form form = Form())
      : VProfileData(name), form_(std::move(form)), value_(std::move(value)), saved_(value_) {}

  const T& GetValue() const { return value_; }
  void SetValue(T value) { value_ = std::move(value); }
  operator const T&() const { return value_; }
  const T* operator->() const { return &value_; }

  bool ParseConfigValue(const VString& text, IParser& parser,
                        IReportMessageParams& report) override {
    T value = value_;
    return form_.ParseValue(value, text, parser, report) && Take(std::move(value));
  }

  bool LoadFromKey(VProfileKey& key) override {
    T value = value_;
    return form_.ReadValue(key, GetName(), value) && Take(std::move(value));
  }

  bool SaveToKey(VProfileKey& key) override {
    const bool isStored = key.HasValue(GetName()) || key.HasSubKey(GetName());
    if (isStored && !MustBeWritten() && !IsModified()) return true;
    const bool isWritten = form_.WriteValue(key, GetName(), value_);
    SetMustBeWritten(!isWritten);
    if (isWritten) saved_ = value_;
    return isWritten;
  }

  bool IsModified() const override { return !(value_ == saved_); }
  void Commit() override {
    if (IsModified()) SetMustBeWritten(true);
    saved_ = value_;
  }
  void Revert() override { value_ = saved_; }

 protected:
  Form& GetForm() { return form_; }
  T& GetOwnValue() { return value_; }

 private:
  bool Take(T value) {
    value_ = std::move(value);
    saved_ = value_;
    SetMustBeWritten(false);
    return true;
  }

  [[no_unique_address]] Form form_;
  T value_;
  T saved_;
};

// Booleans, numbers and enumerations. The configuration file's numbers are read as in C (0x for
// hexadecimal, 0 for octal) or in the base that is given: VProfile<uint32_t>(L"Umask", 077, {8}).
template <class T>
using VProfile = VProfile2<T, VProfileDword<T>>;

using ProfileTimeDuration = VProfile2<int32_t, VProfileDuration>;  // in seconds
