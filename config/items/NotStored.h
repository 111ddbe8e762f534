#pragma once

#include "config/profile/VProfileKey.h"

// The base of forms (see VProfile.h) for items that only the configuration file sets: the
// settings store holds nothing of them.
struct NotStored {
  template <class T>
  bool ReadValue(VProfileKey&, const wchar_t*, T&) const {
    return false;
  }
  template <class T>
  bool WriteValue(VProfileKey&, const wchar_t*, const T&) const {
    return true;
  }
};
