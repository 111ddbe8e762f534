/*
 * Writes and reads text files in the locale's encoding, UTF-8 and both UTF-16 orders, and compares
 * their bytes with iconv's or with fixed text. Reading takes the encoding from the mark at the
 * start and otherwise expects locale text; bytes that are no valid text still come back as
 * characters. Reading and writing share one position, and a write is in the file as soon as it
 * returns, since the tests look at it before closing.
 */
#include "Library/VUtils/system/VTextFile.h"

#include <gtest/gtest.h>

#include "Library/VUtils/text/Encoding.h"
#include "tests/support/FileSizeLimit.h"
#include "tests/support/TemporaryFolder.h"

static constexpr uint32_t kReadWrite = kGenericRead | kGenericWrite;

static std::vector<std::wstring> ReadLines(VTextFile& file) {
  std::vector<std::wstring> lines;
  // Goes from the current position to the first failure, which has to be the end of the file and
  // not a read error.
  for (VUnicodeString line; file.ReadLine(line);) lines.emplace_back(std::wstring_view(line));
  EXPECT_EQ(VGetLastError(), static_cast<int>(msg::EndOfFile));
  return lines;
}

static std::vector<std::wstring> ReadLines(const std::string& path) {
  VTextFile file;
  EXPECT_TRUE(file.Open(path.c_str(), kGenericRead, FileDisposition::OpenExisting));
  return ReadLines(file);
}

// Characters of every length, at every offset from the buffer's end.
TEST(VTextFile, WritesAndReadsWhatIconvDoes) {
  std::vector<std::wstring> lines;
  std::string utf8;
  for (size_t i = 0; i < 200; ++i) {
    // The leading x's shift the rest by 0 to 12 places, and the characters take 1 to 4 bytes in
    // UTF-8 and one or two units in UTF-16.
    lines.push_back(std::wstring(i % 13, L'x') + L"é€\U0001D11E\U0010FFFF€é€\U0001F600");
    utf8 += VWideToLocale(lines.back()) + "\n";
  }
  const struct {
    TextEncoding encoding;
    const char* name;
    std::string mark;
  } cases[] = {
      {TextEncoding::Locale, "UTF-8", ""},
      {TextEncoding::UTF8, "UTF-8", "\xEF\xBB\xBF"},
      {TextEncoding::UTF16LittleEndian, "UTF-16LE", "\xFF\xFE"},
      {TextEncoding::UTF16BigEndian, "UTF-16BE", "\xFE\xFF"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    const TemporaryFolder folder;
    WriteTestFile(folder / "utf8", utf8);
    // iconv writes no mark for the encodings named LE and BE, so the expected text gets it in
    // front.
    const std::string command = std::string("/usr/bin/iconv -f UTF-8 -t ") + c.name + " " +
                                (folder / "utf8") + " > " + (folder / "converted");
    ASSERT_EQ(system(command.c_str()), 0);
    const std::string expected = c.mark + ReadTestFile(folder / "converted");

    VTextFile file;
    file.SetEncoding(c.encoding);
    file.SetRegionLocking(true);
    ASSERT_TRUE(file.Open((folder / "wide").c_str(), kReadWrite, FileDisposition::CreateNew));
    for (const std::wstring& line : lines) EXPECT_TRUE(file.WriteLine(VUnicodeString(line)));
    EXPECT_EQ(ReadTestFile(folder / "wide"), expected);
    EXPECT_TRUE(file.Seek(0, SEEK_SET));
    EXPECT_EQ(ReadLines(file), lines);

    VTextFile narrow;
    narrow.SetEncoding(c.encoding);
    ASSERT_TRUE(narrow.Open((folder / "narrow").c_str(), kReadWrite, FileDisposition::CreateNew));
    EXPECT_TRUE(narrow.Write(VString(utf8.c_str())));
    EXPECT_EQ(ReadTestFile(folder / "narrow"), expected);
    EXPECT_EQ(ReadLines(folder / "narrow"), lines);
  }
}

TEST(VTextFile, FindsLinesAndKeepsBytesThatAreNoText) {
  // With 4095 x's the CR is byte 4096 and the LF comes after it, so a reader working in blocks of
  // 4096 sees the pair split.
  const std::string mark = "\xEF\xBB\xBF", full(4095, 'x');
  const struct {
    // A byte that fits no UTF-8 sequence becomes the character of the same number: E9 is é. The
    // UTF-16 text has 7 bytes, so its last b has only half a unit.
    std::string bytes;
    std::vector<std::wstring> lines;
  } cases[] = {
      {"a\r\nb\rc\n", {L"a", L"b", L"c"}},
      {"\n\nlast", {L"", L"", L"last"}},
      {mark, {}},
      {full + "\r\nnext", {std::wstring(4095, L'x'), L"next"}},
      {"caf\xE9,1\nnext\n", {L"café,1", L"next"}},
      {mark + "caf\xE9,1\nnext\xC3", {L"café,1", L"next\u00C3"}},
      {mark + "\xFF\xFF\xFF\xFFnext\n", {L"\u00FF\u00FF\u00FF\u00FFnext"}},
      {std::string("\xFF\xFE"
                   "a\0\n\0b",
                   7),
       {L"a", L"b"}},
  };
  const TemporaryFolder folder;
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    WriteTestFile(folder / "file", c.bytes);
    EXPECT_EQ(ReadLines(folder / "file"), c.lines);
  }

  WriteTestFile(folder / "file", "caf\xE9\r\nnext");
  VTextFile file;
  ASSERT_TRUE(file.Open((folder / "file").c_str(), kReadWrite, FileDisposition::OpenExisting));
  VString line;
  EXPECT_TRUE(file.ReadLine(line));
  // Read as a narrow string, the byte stays what it is.
  EXPECT_EQ(line, "caf\xE9");
}

TEST(VTextFile, EveryFileHasOneMark) {
  const TemporaryFolder folder;
  const std::string path = folder / "file", mark = "\xEF\xBB\xBF";
  VTextFile file;
  file.SetEncoding(TextEncoding::UTF8);
  file.SetShareMode(FileShare::Nothing);
  const uint32_t append = kGenericRead | kAppendData;
  ASSERT_TRUE(file.Open(path.c_str(), append, FileDisposition::CreateAlways));
  EXPECT_TRUE(file.WriteLineFormat("%1", "one"));
  file.Close();
  ASSERT_TRUE(file.Open(path.c_str(), append, FileDisposition::OpenAlways));
  EXPECT_EQ(VGetLastError(), EEXIST);
  file.SetLineEnd(LineEnd::CrLf);
  EXPECT_TRUE(file.WriteLineFormat(L"%1!d!", 2));
  EXPECT_EQ(ReadTestFile(path), mark + "one\n2\r\n");
  // Truncate goes back to the mark and not to zero bytes.
  EXPECT_TRUE(file.Truncate());
  EXPECT_EQ(ReadTestFile(path), mark);

  VTextFile plain;
  ASSERT_TRUE(plain.Open((folder / "new").c_str(), kReadWrite, FileDisposition::CreateNew));
  // UTF-16 little-endian is the default for a new file.
  EXPECT_EQ(ReadTestFile(folder / "new"), "\xFF\xFE");
}

TEST(VTextFile, GoesOnFromOnePosition) {
  const TemporaryFolder folder;
  const std::string path = folder / "file";
  WriteTestFile(path, "one\ntwo\nthree\n");
  VTextFile file;
  ASSERT_TRUE(file.Open(path.c_str(), kReadWrite, FileDisposition::OpenExisting));
  VUnicodeString line;
  EXPECT_TRUE(file.ReadLine(line));
  // ReadLine must leave the position right after its line, even if it read further, or TWO would
  // land elsewhere.
  EXPECT_TRUE(file.Write(VUnicodeString(L"TWO")));
  EXPECT_EQ(ReadTestFile(path), "one\nTWO\nthree\n");
  // What is left of the second line is its end alone, hence the empty first entry.
  EXPECT_EQ(ReadLines(file), (std::vector<std::wstring>{L"", L"three"}));

  // 5 GiB, more than 32 bits can hold.
  const int64_t far = int64_t{5} << 30;
  EXPECT_TRUE(file.Seek(far, SEEK_SET));
  EXPECT_TRUE(file.Write(VUnicodeString(L"far")));
  EXPECT_TRUE(file.Write(VUnicodeString(L"away\n")));
  EXPECT_TRUE(file.Seek(far, SEEK_SET));
  EXPECT_EQ(ReadLines(file), std::vector<std::wstring>{L"faraway"});
}

TEST(VTextFile, HalfASurrogatePairTakesNoTextWithIt) {
  const TemporaryFolder folder;
  VTextFile file;
  file.SetEncoding(TextEncoding::UTF8);
  ASSERT_TRUE(file.Open((folder / "file").c_str(), kReadWrite, FileDisposition::CreateNew));
  // A first half without its second becomes U+FFFD, and a and b stay.
  const wchar_t text[] = {L'a', 0xD800, L'b', 0};
  EXPECT_TRUE(file.WriteLine(VUnicodeString(text)));
  EXPECT_EQ(ReadLines(folder / "file"), std::vector<std::wstring>{L"a\uFFFDb"});
}

TEST(VTextFile, CutWritesFailAndCanBeRepeated) {
  const TemporaryFolder folder;
  VTextFile file;
  file.SetEncoding(TextEncoding::Locale);
  ASSERT_TRUE(file.Open((folder / "file").c_str(), kReadWrite, FileDisposition::CreateNew));
  EXPECT_TRUE(file.WriteLine(VString("one")));
  {
    // The first line and its LF take 4 bytes, so only 2 of the next 4 fit.
    const FileSizeLimit limit(6);
    EXPECT_FALSE(file.WriteLine(VString("two")));
    EXPECT_EQ(VGetLastError(), EFBIG);
  }
  // The repeat has to start at byte 4 again; behind the cut rest it would leave "twtwo".
  EXPECT_TRUE(file.WriteLine(VString("two")));
  EXPECT_EQ(ReadTestFile(folder / "file"), "one\ntwo\n");
}
