#include "server/users/UserLocale.h"

static locale_t userLocale = nullptr;

void SetUserLocale(const VUnicodeString& name) {
  if (userLocale) freelocale(userLocale);
  userLocale = name.IsEmpty() ? nullptr : newlocale(LC_CTYPE_MASK, VString(name).c_str(), nullptr);
}

bool HasUserLocale() {
  return userLocale != nullptr;
}

UserLocaleScope::UserLocaleScope() : previous_(uselocale(userLocale)) {}
