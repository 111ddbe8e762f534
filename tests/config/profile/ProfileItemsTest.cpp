/*
 * Tests the items that check or interpret their text: paths, file extensions, encoded characters
 * and TLS versions. The list types sort their input into usable entries and invalid ones, which
 * they keep for a message, and then answer searches from the usable ones. The TLS item turns its
 * text into bits of a flag word. Most cases are tables, with the odd input and its expected
 * outcome side by side.
 */
#include "config/profile/ProfileEncodedCharacterList.h"
#include "config/profile/ProfileExtensionList.h"
#include "config/profile/ProfileFilename.h"
#include "config/profile/VProfileTlsVersions.h"
#include "config/profile/ValidateExtension.h"
#include "tests/config/profile/ConfigFixture.h"

class ProfileItemsTest : public ConfigTest {
 protected:
  VUnicodeString InFolder(const char* name) const {
    return VUnicodeString((folder_ / name).c_str());
  }
};

TEST_F(ProfileItemsTest, PathsAreChecked) {
  WriteTestFile(folder_ / "file", "");
  std::filesystem::create_directory(folder_ / "logs");
  // An empty path passes both checks. With a placeholder, the folder before it counts: /logs/%U
  // needs /logs, and /logs_%U/x needs only the folder that would contain logs_..., while /none/%U
  // fails. A path that starts with a placeholder, as %H/logs, is refused.
  const struct {
    const char* path;  // "/" stands for the folder
    bool isFile, isDirectory;
  } cases[] = {
      {"", true, true},           {"/file", true, false},    {"/none", false, false},
      {"/logs", false, true},     {"/logs/%U", false, true}, {"/logs_%U/x", false, true},
      {"/none/%U", false, false}, {"%H/logs", false, false},
  };
  for (const auto& c : cases) {
    const VUnicodeString path = *c.path == '/' ? InFolder(c.path + 1) : VUnicodeString(c.path);
    VReportMessageParams report;
    EXPECT_EQ(ProfileFilename(L"MOTD Path", path).Validate(report), c.isFile) << c.path;
    // A failed check must leave a message and a passed one none.
    EXPECT_EQ(report == 0, c.isFile);
    EXPECT_EQ(ProfilePathname(L"Log Folder", path).Validate(report), c.isDirectory) << c.path;
  }

  VStringArray paths{L""};
  for (const char* name : {"none", "logs", "file"}) paths.Add(InFolder(name));
  VReportMessageParams report;
  // The missing "none" stands before "logs", yet the message names "logs", the folder.
  EXPECT_FALSE(ProfileFilenameArray(L"Host Key Filenames", paths).Validate(report));
  EXPECT_EQ(VWideToLocale(report.GetText()),
            "Invalid path specified for key 'Host Key Filenames': '" + (folder_ / "logs") + "'\n");
}

TEST_F(ProfileItemsTest, Extensions) {
  // Blanks around an entry and one leading dot are dropped and the case is kept, so " .txt " is
  // stored as "txt". Entries with a star or a further dot go to the invalid ones, as does a lone
  // dot.
  const ProfileExtensionList item(
      L"File Extensions Denied",
      ExtensionList({L" .txt ", L"EXE", L"*", L"*.txt", L"tar.gz", L"..txt", L".", L"é"}));
  EXPECT_EQ(item->Join(), "txt, EXE, é");
  EXPECT_EQ(item->GetInvalidEntries(), L"*, *.txt, tar.gz, ..txt, .");
  // Searches ignore case and expect the extension without its dot. Neither the start of an entry
  // nor a longer text matches.
  for (const char* extension : {"Txt", "exe", "é"}) EXPECT_TRUE(item->Contains(extension));
  for (const char* extension : {"", "tx", "txt2", ".txt"}) EXPECT_FALSE(item->Contains(extension));
  EXPECT_TRUE(ExtensionList({L"*"}).IsEmpty());
}

TEST_F(ProfileItemsTest, EncodedCharacters) {
  // Needs a small "0x" and then pairs of hex digits. 0x3 has half a pair, and the last entry has
  // digits that aren't ASCII.
  const ProfileEncodedCharacterList item(
      L"Invalid Filepath Characters",
      EncodedCharacterList(
          {L"0x3A", L"0X3a", L"0xc3a9", L"3a", L"0x", L"0x3", L"0x3g", L"0x\u0663\u0663"}));
  EXPECT_EQ(item->JoinDisplayForms(), L"0x3A, 0xc3a9");
  EXPECT_EQ(item->GetInvalidEntries(), L"0X3a, 3a, 0x, 0x3, 0x3g, 0x\u0663\u0663");
  VUnicodeString entry;
  EXPECT_TRUE(item->FindFirstIn("caf\xC3\xA9", entry));
  EXPECT_EQ(entry, L"0xc3a9");
  // The é stands first in the text, but 0x3A stands first in the list, and the order of the list
  // decides.
  EXPECT_TRUE(item->FindFirstIn("é:", entry));
  EXPECT_EQ(entry, L"0x3A");
  EXPECT_FALSE(item->FindFirstIn("cafe", entry));
}

TEST_F(ProfileItemsTest, TlsVersions) {
  // The masks show 1.0 as 0x20, 1.1 as 0x40, 1.2 as 0x80 and 1.3 as 0x100. The text changes the
  // default of 1.2 and 1.3 (0x180), so "1.0=1" gives 0x1A0. Any value but 1 switches off, the
  // later of two settings wins, and unknown names, even " 1.2" with its blank, are ignored. An
  // empty part or one without "=" refuses the whole text.
  const struct {
    const wchar_t* text;
    uint32_t mask;  // 0: refused
  } cases[] = {
      {L"", 0x180},        {L"1.0=1", 0x1A0},    {L"1.3=0", 0x80},
      {L"1.2=yes", 0x100}, {L"1.4=1", 0x180},    {L"1.2=0,1.2=1,1.1=1", 0x1C0},
      {L" 1.2=0", 0x180},  {L"1.2=1,,1.3=1", 0}, {L"1.2", 0},
  };
  VProfileTlsVersions item;
  EXPECT_EQ(item, L"1.0=0,1.1=0,1.2=1,1.3=1");
  for (const auto& c : cases) {
    // Starts with version bits and a foreign high bit set. Success replaces the former and keeps
    // the latter: "1.3=0" turns 0x80000030 into 0x80000080. A refused text leaves the flags as
    // they were.
    uint32_t flags = 0x80000030;
    item.SetValue(c.text);
    EXPECT_EQ(item.GetVersionMask(flags), c.mask != 0) << VWideToLocale(c.text);
    EXPECT_EQ(flags, c.mask ? 0x80000000 | c.mask : 0x80000030) << VWideToLocale(c.text);
  }
}

TEST(ValidateExtension, NamesWhatIsWrong) {
  // This test has no fixture, so it has to load the message texts itself.
  CarryMessages({kProfileMessages});
  const struct {
    const wchar_t *entry, *complaint;
  } cases[] = {
      {L" .txt ", L""},
      {L"*.txt", L"\"*\" is not supported."},
      {L"tar.gz", L"\".\" is not supported."},
      {L"..txt", L"\".\" is not supported."},
      {L" . ", L"Please specify a file extension."},
  };
  for (const auto& test : cases) {
    VUnicodeString entry = test.entry;
    VReportMessageParams report;
    EXPECT_STREQ(ValidateExtension(entry, &report) ? L"" : report.GetTextTrimmed(), test.complaint);
  }
}

TEST(TlsVersionTable, ListsWhatTheTextCanName) {
  VUnicodeString version, all;
  for (uint32_t index = 0, bit; VProfileTlsVersions::VersionAt(index, version, bit); ++index) {
    // Each bit from the table must lead back to its name in the text form, so the two can't drift
    // apart.
    EXPECT_NE(VProfileTlsVersions::FormatVersions(bit).Find(version + L"=1"), -1);
    all += version + L" ";
  }
  EXPECT_EQ(all, L"1.0 1.1 1.2 1.3 ");
}
