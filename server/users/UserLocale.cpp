#include "server/users/UserLocale.h"

#include <langinfo.h>

#include "Library/VUtils/text/Encoding.h"

static locale_t userLocale = nullptr;

void SetUserLocale(const VUnicodeString& name) {
  if (userLocale) freelocale(userLocale);
  userLocale = name.IsEmpty() ? nullptr : newlocale(LC_CTYPE_MASK, VString(name).c_str(), nullptr);
  if (userLocale && nl_langinfo_l(CODESET, userLocale) == kNoEncoding) SetUserLocale(L"");
}

bool HasUserLocale() {
  return userLocale != nullptr;
}

UserLocaleScope::UserLocaleScope() : previous_(uselocale(userLocale)) {}
