/*
 * Checks that arguments given as native bytes, as wide text or as one quoted command line come out
 * as the same kind of wide list, and that a file name argument turns back into its exact bytes.
 */
#include <gtest/gtest.h>

#include "Library/VUtils/text/Encoding.h"
#include "Library/VUtils/text/VArgumentList.h"

TEST(ArgumentList, WidensTheProcessArguments) {
  const char* const argv[] = {"prog", "-f", "/tmp/\xC3\xA4\xFF"};
  VArgumentList list;
  list.SetArgs(3, argv);
  ASSERT_EQ(list.GetArgc(), 3);
  EXPECT_STREQ(list.GetArgv()[1], L"-f");
  EXPECT_EQ(list.GetArgumentsText(), L"-f " + std::wstring(list.GetArgv()[2]));

  std::string path;
  EXPECT_TRUE(VFileNameToNative(list.GetArgv()[2], path));
  EXPECT_EQ(path, argv[2]);
}

TEST(ArgumentList, SplitsACommandLine) {
  VArgumentList list;
  EXPECT_TRUE(list.SetCommandLine(L"a  \"y z\""));
  ASSERT_EQ(list.GetArgc(), 3);
  EXPECT_STREQ(list.GetArgv()[1], L"");
  EXPECT_STREQ(list.GetArgv()[2], L"y z");
  EXPECT_FALSE(list.SetCommandLine(L"x \"y"));
  EXPECT_STREQ(list.GetCommandLine(), L"a  y z");
  // The empty argument leaves two blanks in the command line but adds nothing here.
  EXPECT_EQ(list.GetArgumentsText(), L"y z");

  const wchar_t* const wide[] = {L"prog", L"-f"};
  list.SetArgs(2, wide);
  EXPECT_STREQ(list.GetCommandLine(), L"prog -f");
}
