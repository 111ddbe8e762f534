/*
 * Looks up the running program, the host and home directories, and compares results that have to
 * agree with each other.
 */
#include "Library/VUtils/system/ProcessEnvironment.h"

#include <gtest/gtest.h>

TEST(ProcessEnvironment, KnowsProgramAndUsers) {
  const VUnicodeString program = VGetModuleFileName();
  // Holds only for a program built under this name.
  EXPECT_EQ(program, GetExecutableFolder() + L"/VSystemTest");
  EXPECT_FALSE(VGetHostName().IsEmpty());
  VUnicodeString node;
  EXPECT_TRUE(VGetComputerName(node, ComputerName::Node));
  EXPECT_EQ(node, VGetHostName());  // on Linux

  VUnicodeString home, sameHome;
  ASSERT_TRUE(VGetCurrentUserHomeDirectory(home));
  ASSERT_TRUE(VGetUserHomeDirectory(VGetCurrentUserName().c_str(), sameHome));
  EXPECT_EQ(home, sameHome);
  ASSERT_TRUE(VGetUserHomeDirectory(L"root", home));
  EXPECT_EQ(home, L"/root");
  EXPECT_FALSE(VGetUserHomeDirectory(L"nobody-of-this-name", home));
  // A failed lookup leaves the earlier result in place.
  EXPECT_EQ(home, L"/root");
}
