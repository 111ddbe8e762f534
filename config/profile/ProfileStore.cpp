#include "config/profile/ProfileStore.h"

#include "config/profile/VIniFileKey.h"

static VUnicodeString& GetRoot() {
  static VUnicodeString root;
  return root;
}

void SetProfileStoreRoot(const wchar_t* folder) {
  GetRoot() = folder;
}

std::unique_ptr<VProfileKey> OpenProfileStore(bool readOnly) {
  return GetRoot().IsEmpty() ? nullptr : OpenIniFileStore(GetRoot().c_str(), readOnly);
}
