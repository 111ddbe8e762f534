#include "server/daemon/ProcessIdentity.h"

static VUnicodeString& ApplicationName() {
  static VUnicodeString name;
  return name;
}

static VUnicodeString& ConfigPath() {
  static VUnicodeString path;
  return path;
}

const VUnicodeString& GetProductName() {
  static const VUnicodeString name(L"Tervox");
  return name;
}

const VUnicodeString& GetApplicationName() {
  return ApplicationName();
}

void SetApplicationName(const wchar_t* name) {
  ApplicationName() = name;
}

const VUnicodeString& GetConfigPath() {
  return ConfigPath();
}

void SetConfigPath(const VUnicodeString& path) {
  ConfigPath() = path;
}
