/*
 * Writes an Install.ini into a temporary folder, opens it as a store by its name without the
 * extension, and expects InstallConfig to find the main directory there.
 */
#include "config/InstallConfig.h"

#include <gtest/gtest.h>

#include "config/profile/VIniFileKey.h"
#include "tests/support/TemporaryFolder.h"

TEST(InstallConfigTest, ReadsTheMainDirectory) {
  const TemporaryFolder folder;
  WriteTestFile(folder / "Install.ini", "S:\"Main Directory\"=/opt/tervox\n");
  const auto key = OpenIniFileStore(VUnicodeString((folder / "Install").c_str()).c_str(), true);
  InstallConfig config;
  VReportMessageParams report;
  EXPECT_TRUE(config.ReadKey(*key, report));
  EXPECT_EQ(config.MainDirectory.GetValue(), L"/opt/tervox");
}
