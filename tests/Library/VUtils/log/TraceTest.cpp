/*
 * Checks the layout of hex dumps and version texts to the character, and the debug trace by way of
 * the file that the process has open. The trace offers no path to the test, so the file is looked
 * up among the process's descriptors.
 */
#include <sys/stat.h>

#include <filesystem>

#include "Library/VUtils/log/DebugTrace.h"
#include "Library/VUtils/log/HexDump.h"
#include "Library/VUtils/log/VersionText.h"
#include "tests/Library/VUtils/log/LogFixture.h"

TEST(HexDump, Lines) {
  const uint8_t bytes[20] = {0x41, 0x25, 0x0A, ' ', '~', 0x7F, 0xFF};
  // The hex column is 48 wide, three for each of 16 bytes: 9 characters and 39 spaces here. The
  // text column is filled up to 16, and shows the percent sign as a dot, too.
  EXPECT_EQ(FormatHexDump(bytes, 3, false),
            VUnicodeString(
                (L"41 25 0a " + std::wstring(39, L' ') + L" A.." + std::wstring(13, L' ') + L"\n")
                    .c_str()));
  // The offset is decimal: the second line begins at 16, not at 10.
  EXPECT_EQ(FormatHexDump(bytes, 20, true, L"\r\n"),
            VUnicodeString(
                (L"00000000 | 41 25 0a 20 7e 7f ff 00 00 00 00 00 00 00 00 00  A.. ~...........\r\n"
                 L"00000016 | 00 00 00 00 " +
                 std::wstring(36, L' ') + L" ...." + std::wstring(12, L' ') + L"\r\n")
                    .c_str()));
  EXPECT_TRUE(FormatHexDump(bytes, 0, true).IsEmpty());
}

// The file holds decrypted packets.
TEST(DebugTrace, FileIsTheOwnersAlone) {
  const TestClock clock(VTime(2024, 1, 31, 9, 5, 7));
  DebugTrace(L"%1 %2!d!\n", L"SEND", 7);
  DebugTrace(L"100%%\n");

  // The process opens the file once, so a repeated test finds only its descriptor.
  std::string file;
  for (const auto& open : std::filesystem::directory_iterator("/proc/self/fd")) {
    std::error_code closed;
    const std::string path = std::filesystem::read_symlink(open, closed);
    if (!path.starts_with("/tmp/MarvossTrace")) continue;
    file = open.path();
    // The name is gone after this, but the path under /proc/self/fd still leads to the open file,
    // for stat as well as for reading.
    std::filesystem::remove(path);
  }
  struct stat status;
  ASSERT_EQ(stat(file.c_str(), &status), 0);
  EXPECT_EQ(status.st_mode & 0777, 0600u);
  std::string text = ReadTestFile(file);
  std::erase(text, '\0');
  // Compares the end alone, since the file may hold lines of earlier traces in this process.
  EXPECT_TRUE(text.ends_with("2024-01-31 09:05:07.000 : SEND 7\n2024-01-31 09:05:07.000 : 100%\n"))
      << text;
}

TEST(VersionText, Texts) {
  EXPECT_EQ(FormatVersionText({2, 1, 0, 17}), L"2.1.0 (build 17)");
  EXPECT_EQ(FormatVersionBanner({2, 1, 0, 17}, L"Tervox"),
            L"Version 2.1.0 (build 17)   -   Tervox");
}
