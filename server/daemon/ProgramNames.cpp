#include "server/daemon/ProgramNames.h"

static VUnicodeString applicationName, configPath;

const VUnicodeString& GetProductName() {
  static const VUnicodeString name(L"Tervox");
  return name;
}

const VUnicodeString& GetApplicationName() {
  return applicationName;
}

void SetApplicationName(const wchar_t* name) {
  applicationName = name;
}

const VUnicodeString& GetConfigPath() {
  return configPath;
}

void SetConfigPath(const VUnicodeString& path) {
  configPath = path;
}
