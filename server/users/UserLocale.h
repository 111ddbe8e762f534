#pragma once

#include <clocale>

#include "Library/VUtils/text/VBasicString.h"

// The locale that the user has chosen with "lang" in .tervoxrc. It is the encoding of the user's
// file names, and only translates names between the files and the client. The process keeps the
// daemon's locale, so that no rule and no configured text depends on the user's choice.

// If `name` is empty, not installed or without an encoding, the user has no locale.
void SetUserLocale(const VUnicodeString& name);
bool HasUserLocale();

// While it exists, this thread converts text in the user's locale. Used only if HasUserLocale.
class UserLocaleScope {
 public:
  UserLocaleScope();
  ~UserLocaleScope() { uselocale(previous_); }
  UserLocaleScope(const UserLocaleScope&) = delete;
  UserLocaleScope& operator=(const UserLocaleScope&) = delete;

 private:
  const locale_t previous_;
};
