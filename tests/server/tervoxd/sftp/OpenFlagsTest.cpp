/*
 * Checks how the open flags of old protocol versions and the sharing setting together become the
 * flags and access mask of an OpenRequest.
 */
#include "server/tervoxd/sftp/OpenFlags.h"

#include <gtest/gtest.h>

#include "config/KovelConfig.h"
#include "server/vfs/VfsMessages.h"

TEST(OpenFlagsTest, OldOnesAreTranslated) {
  KovelConfig config;
  enum { kR = 1, kW = 2, kA = 4, kC = 8, kT = 0x10, kX = 0x20, kText = 0x40 };
  // The masks add up: 0x120089 for reading and 0x120116 for writing give 0x12019F for both.
  // Appending has the mask for writing without bit 2, which makes 0x120114.
  const struct {
    uint32_t flags;
    int sharing;
    uint32_t expectedFlags, expectedAccess;
  } kCases[] = {
      {kR, 2, 2, 0x120089},
      {kW | kC | kT, 2, 0x1C1, 0x120116},
      {kW | kC | kT, 1, 1, 0x120116},
      {kR | kW | kC, 0, 0x1C3, 0x12019F},
      {kR | kText, 0, 0x1A2, 0x120089},
      {0, 2, 2, 0},  // for attributes alone: keeps no writer out
      {kW | kC | kX, 1, 0, 0x120116},
      {kW | kA | kC, 1, 3, 0x120114},
      // Truncating needs write access, and a file opened for appending stays so.
      {kR | kT, 1, 4, 0x12019F},
      {kW | kA | kT, 1, 4, 0x120114},
  };
  for (const auto& test : kCases) {
    config.EnableSharingForSFTPOpen.SetValue(test.sharing);
    OpenRequest request;
    EXPECT_TRUE(TranslateOpenFlags(test.flags, config, request));
    EXPECT_EQ(request.flags, test.expectedFlags) << test.flags;
    EXPECT_EQ(request.access, test.expectedAccess) << test.flags;
  }
  OpenRequest request;
  // Exclusive without create is refused, as it has a meaning just for new files.
  EXPECT_EQ(TranslateOpenFlags(kW | kX, config, request).GetId(), msg::OpenModeIllegal);
}
