/*
 * Gives a file different owners and modes and checks that only root's own files without any bit
 * for group or others count as root-only.
 */
#include "Library/VUtils/system/VFileStatus.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include "tests/support/TemporaryFolder.h"

TEST(VFileStatus, RootOnlyGrantsNothingToOthers) {
  const TemporaryFolder folder;
  const std::string path = folder / "file";
  WriteTestFile(path, "");
  const struct {
    uid_t owner;
    mode_t mode;
    bool isRootOnly;
  } cases[] = {
      {0, 0600, true}, {0, 0400, true}, {0, 0640, false}, {0, 0601, false}, {1, 0600, false}};
  for (const auto& c : cases) {
    // Giving the file to user 1 needs root.
    ASSERT_EQ(chown(path.c_str(), c.owner, 0), 0);
    ASSERT_EQ(chmod(path.c_str(), c.mode), 0);
    EXPECT_EQ(IsRootOnly(VFileStatus(path.c_str()).GetStat()), c.isRootOnly)
        << c.owner << " " << std::oct << c.mode;
  }
}
