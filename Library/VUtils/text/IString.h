#pragma once

#include <string>

#include "Library/VUtils/text/VBasicString.h"

// A string as an interface, for callers and callees that use different character widths.
// No program uses this yet, only its tests.
class IString {
 public:
  virtual ~IString() = default;
  virtual bool IsEmpty() const = 0;
  virtual void Assign(const char* text, size_t length, StringMode mode = StringMode::Normal) = 0;
  virtual void Assign(const wchar_t* text, size_t length, StringMode mode = StringMode::Normal) = 0;
  virtual void CopyTo(IString& target) const = 0;  // the mode goes along
  virtual void Append(const char* text, size_t length) = 0;
  virtual void Append(const wchar_t* text, size_t length) = 0;

  // NUL-terminated text, or null.
  template <class C>
  void Assign(const C* text, StringMode mode = StringMode::Normal) {
    Assign(text, text ? std::char_traits<C>::length(text) : 0, mode);
  }
  template <class C>
  void Append(const C* text) {
    Append(text, text ? std::char_traits<C>::length(text) : 0);
  }
};

template <class C>
class VBasicStringI final : public VBasicString<C>, public IString {
 public:
  using VBasicString<C>::VBasicString;
  VBasicStringI() = default;
  VBasicStringI(const VBasicString<C>& text) : VBasicString<C>(text) {}
  using IString::Assign;
  using VBasicString<C>::Append;

  bool IsEmpty() const override { return VBasicString<C>::IsEmpty(); }
  void Assign(const char* text, size_t length, StringMode mode) override {
    VBasicString<C>::operator=(VBasicString<C>(text, length, mode));
  }
  void Assign(const wchar_t* text, size_t length, StringMode mode) override {
    VBasicString<C>::operator=(VBasicString<C>(text, length, mode));
  }
  void CopyTo(IString& target) const override {
    target.Assign(this->c_str(), this->length(), this->GetMode());
  }
  void Append(const char* text, size_t length) override { VBasicString<C>::Append(text, length); }
  void Append(const wchar_t* text, size_t length) override {
    VBasicString<C>::Append(text, length);
  }
};

using VStringI = VBasicStringI<char>;
using VUnicodeStringI = VBasicStringI<wchar_t>;
