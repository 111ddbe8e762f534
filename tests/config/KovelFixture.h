/*
 * Gives the configuration tests their common steps: a text goes in as a file, and an error text or
 * a dump of the settings comes out. Load writes the text to path_ and reads it, and AtPath fits an
 * expected message to that same path. Store saves a copy of a configuration below its own store
 * root and reads the file back, so two configurations can be compared as plain text.
 */
#pragma once

#include "Library/VUtils/net/InternetAddress.h"
#include "config/ConfigMessages.h"
#include "config/KovelConfig.h"
#include "config/profile/ProfileStore.h"
#include "tests/config/items/ItemsFixture.h"

inline std::string Join(const std::vector<std::string>& texts) {
  std::string joined;
  for (const std::string& text : texts) joined += text;
  return joined;
}

class KovelTest : public ConfigTest {
 protected:
  static void SetUpTestSuite() {
    CarryMessages(
        {kConfigMessages, kProfileMessages, kItemMessages, kAccountMessages, kFilterMessages});
  }
  ~KovelTest() override { SetProfileStoreRoot(L""); }

  VUnicodeString InFolder(const char* name) const {
    return VUnicodeString((folder_ / name).c_str());
  }

  // The text of the failure, "" after a success.
  std::string Load(KovelConfig& config, const std::string& text) {
    WriteTestFile(path_, text);
    VReportMessageParams error;
    const bool isLoaded = config.Load(InFolder("config").c_str(), error);
    EXPECT_EQ(isLoaded, error == 0);
    return isLoaded ? "" : VWideToLocale(error.GetText());
  }

  // Puts the path of the configuration file in the place of FILE.
  std::string AtPath(std::string message) const {
    // Each search starts at the front again, so the loop ends only if path_ itself doesn't contain
    // FILE.
    for (size_t file; (file = message.find("FILE")) != std::string::npos;) {
      message.replace(file, 4, path_);
    }
    return message;
  }

  // All that the settings store holds of a configuration.
  std::string Store(KovelConfig config) {
    const VUnicodeString root = InFolder("compared");
    // Values left by an earlier call would otherwise mix with those of this configuration.
    std::filesystem::remove_all(folder_ / "compared");
    SetProfileStoreRoot(root.c_str());
    config.SaveToKey(*OpenProfileStore()->OpenSubKey(L"Server"));
    SetProfileStoreRoot(L"");
    return ReadTestFile(folder_ / "compared/Server.ini");
  }

  const std::string path_ = folder_ / "config";
};
