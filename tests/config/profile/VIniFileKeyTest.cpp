#include "config/profile/VIniFileKey.h"

#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include "tests/config/profile/ConfigFixture.h"
#include "tests/support/FileSizeLimit.h"

static const char kMark[] = "\xEF\xBB\xBF";

class VIniFileKeyTest : public ConfigTest {
 protected:
  std::unique_ptr<VProfileKey> OpenServer(bool readOnly = false) {
    return OpenIniFileStore(root_.c_str(), readOnly)->OpenSubKey(L"Server");
  }
  std::string ReadFile() { return ReadTestFile(file_); }

  const VUnicodeString root_{(folder_ / "store").c_str()};
  const std::string file_ = folder_ / "store/Server.ini";
};

TEST_F(VIniFileKeyTest, KeepsValuesOfEveryType) {
  std::vector<uint8_t> bytes(33);
  for (size_t i = 0; i < bytes.size(); ++i) bytes[i] = static_cast<uint8_t>(i * 8);
  const VStringArray list{L"a", L"", L"  b "};
  {
    const auto key = OpenServer();
    EXPECT_TRUE(key->WriteDword(L"Number", 0xFFFFFFFE));
    EXPECT_TRUE(key->WriteString(L"Text", L" \"é\"=\U0001F600 "));
    EXPECT_TRUE(key->WriteString(L"Empty", L""));
    EXPECT_TRUE(key->WriteBinary(L"Bytes", bytes));
    EXPECT_TRUE(key->WriteBinary(L"No Bytes", {}));
    EXPECT_TRUE(key->WriteMultiString(L"List", list));
    EXPECT_TRUE(key->WriteMultiString(L"Replaced", {}));
    EXPECT_TRUE(key->WriteDword(L"Replaced", 1));
    EXPECT_TRUE(key->WriteDword(L"Proxy ObjectID", 1));  // stays in memory
    EXPECT_FALSE(std::filesystem::exists(file_));
  }
  EXPECT_EQ(ReadFile(), std::string(kMark) +
                            "B:\"Bytes\"=00000021\n"
                            " 00 08 10 18 20 28 30 38 40 48 50 58 60 68 70 78"
                            " 80 88 90 98 a0 a8 b0 b8 c0 c8 d0 d8 e0 e8 f0 f8\n"
                            " 00\n"
                            "S:\"Empty\"=\n"
                            "Z:\"List\"=00000003\n a\n \n   b \n"
                            "B:\"No Bytes\"=00000000\n"
                            "D:\"Number\"=fffffffe\n"
                            "D:\"Replaced\"=00000001\n"
                            "S:\"Text\"= \"é\"=\U0001F600 \n");

  const auto key = OpenServer();
  uint32_t number = 7;
  VUnicodeString text = L"before";
  std::vector<uint8_t> readBytes;
  VStringArray readList;
  EXPECT_FALSE(key->ReadDword(L"Text", number));
  EXPECT_FALSE(key->ReadDword(L"number", number));
  EXPECT_EQ(number, 7u);
  EXPECT_FALSE(key->ReadString(L"Number", text));
  EXPECT_EQ(text, L"before");
  EXPECT_FALSE(key->ReadMultiString(L"Replaced", readList));
  EXPECT_TRUE(key->ReadDword(L"Number", number) && number == 0xFFFFFFFE);
  EXPECT_TRUE(key->ReadString(L"Text", text) && text == L" \"é\"=\U0001F600 ");
  EXPECT_TRUE(key->ReadBinary(L"Bytes", readBytes) && readBytes == bytes);
  EXPECT_TRUE(key->ReadBinary(L"No Bytes", readBytes) && readBytes.empty());
  EXPECT_TRUE(key->ReadMultiString(L"List", readList) && readList == list);

  key->DeleteValue(L"Number");
  EXPECT_TRUE(key->Save());
  EXPECT_EQ(ReadFile().find("Number"), std::string::npos);
}

TEST_F(VIniFileKeyTest, RefusesWhatTheFormatCannotHold) {
  const auto key = OpenServer();
  EXPECT_TRUE(key->WriteString(L"Text", L"old"));
  EXPECT_FALSE(key->WriteString(L"Text", L"new\nD:\"Port\"=00000001"));
  EXPECT_FALSE(key->WriteMultiString(L"Text", {L"a", L"b\r"}));
  VStringArray hidden;
  hidden.Add(VUnicodeString(L"a\0\nb", 4));
  EXPECT_FALSE(key->WriteMultiString(L"Text", hidden));
  EXPECT_FALSE(key->WriteDword(L"a\"b", 1));
  EXPECT_FALSE(key->WriteDword(L"a\nb", 1));
  EXPECT_FALSE(key->WriteDword(L"", 1));
  EXPECT_TRUE(key->Save());
  EXPECT_EQ(ReadFile(), std::string(kMark) + "S:\"Text\"=old\n");
}

// An administrator's file: what is read before a bad line counts, and the file is never replaced.
TEST_F(VIniFileKeyTest, AFileThatIsNotReadToItsEndStays) {
  const std::string first = "D:\"N\"=0000002A\n";
  const struct {
    std::string rest;
    int badLine;  // 0: none
  } cases[] = {
      {"", 0},
      {"\n\n", 0},
      {"S:\"a\"=\r\nB:\"b\"=00000003\n0A\t ff \n 00\nS:\"\"=thrown away", 0},
      {"\nD:\"M\"=00000001\n", 2},
      {"D:\"M\"=2a\n", 2},
      {"D:\"M\"=0000002g\n", 2},
      {"d:\"M\"=00000001\n", 2},
      {"S:\"M\"\n", 2},
      {"S:\"M=1\n", 2},
      {"B:\"M\"=00000002\n 00\n 0\n", 4},
      {"B:\"M\"=00000001\n 00 00\n", 3},
      {"B:\"M\"=ffffffff\n 00\n", 3},
      {"Z:\"M\"=00000002\n a\nb\n", 4},
      {"Z:\"M\"=ffffffff\n a\n", 3},
  };
  std::filesystem::create_directory(folder_ / "store");
  for (const auto& c : cases) {
    SCOPED_TRACE(c.rest);
    log_->texts.clear();
    WriteTestFile(file_, first + c.rest);
    const auto key = OpenServer();
    uint32_t number = 0;
    EXPECT_TRUE(key->ReadDword(L"N", number) && number == 42);
    EXPECT_FALSE(key->HasValue(L"M"));
    EXPECT_TRUE(key->WriteDword(L"New", 1));
    EXPECT_EQ(key->Save(), c.badLine == 0);
    if (c.badLine == 0) continue;
    EXPECT_EQ(ReadFile(), first + c.rest);
    VReportMessageParams reason;
    EXPECT_FALSE(key->IsWhole(reason));
    EXPECT_EQ(VWideToLocale(reason.GetText()), "Invalid entry on line " +
                                                   std::to_string(c.badLine) +
                                                   " of the settings store file '" + file_ + "'\n");
  }

  std::filesystem::remove(file_);
  std::filesystem::create_directory(file_);
  const auto key = OpenServer();
  EXPECT_TRUE(key->WriteDword(L"New", 1));
  EXPECT_FALSE(key->Save());
  EXPECT_TRUE(std::filesystem::is_directory(file_));
}

TEST_F(VIniFileKeyTest, ASaveKeepsOwnerAndModeOrTheOldFile) {
  OpenServer()->WriteDword(L"Number", 1);
  ASSERT_EQ(chmod(file_.c_str(), 0640), 0);
  const bool isRoot = geteuid() == 0;
  if (isRoot) {
    ASSERT_EQ(chown(file_.c_str(), 12, 34), 0);
  }
  const std::string before = ReadFile();
  const std::wstring large(100000, L'x');
  {
    const auto key = OpenServer();
    EXPECT_TRUE(key->WriteString(L"Text", large.c_str()));
    const FileSizeLimit limit(5000);
    EXPECT_FALSE(key->Save());
    EXPECT_EQ(ReadFile(), before);
    EXPECT_EQ(log_->texts, (std::vector<std::string>{"0 Unable to save the settings store file '" +
                                                     file_ + "' : File too large\n"}));
  }
  // The key tried again when it was destroyed.
  EXPECT_GT(ReadFile().size(), large.size());
  struct stat status;
  ASSERT_EQ(stat(file_.c_str(), &status), 0);
  EXPECT_EQ(status.st_mode & 07777, 0640u);
  if (isRoot) {
    EXPECT_EQ(status.st_uid, 12u);
    EXPECT_EQ(status.st_gid, 34u);
  }
  EXPECT_EQ(OpenIniFileStore(root_.c_str(), false)->GetSubKeys().size(), 1u);

  const std::string after = ReadFile();
  {
    const auto key = OpenServer(true);
    EXPECT_TRUE(key->WriteDword(L"Number", 2));
    EXPECT_FALSE(key->Save());
  }
  EXPECT_EQ(ReadFile(), after);
}

// A process that saves again and again until it is killed.
class Writer {
 public:
  template <class Save>
  explicit Writer(Save save) : child_(fork()) {
    if (child_ == 0) prctl(PR_SET_PDEATHSIG, SIGKILL);
    while (child_ == 0) save();
  }
  ~Writer() {
    kill(child_, SIGKILL);
    waitpid(child_, nullptr, 0);
  }

 private:
  const pid_t child_;
};

TEST_F(VIniFileKeyTest, ReadersSeeWholeFilesWhileWritersAreKilled) {
  const auto saveAs = [&](uint32_t number) {
    return [this, number] {
      const auto key = OpenServer();
      key->WriteDword(L"A", number);
      key->WriteString(L"B", std::wstring(20000, L'x').c_str());
      key->WriteDword(L"C", number);
    };
  };
  saveAs(0)();
  const Writer first(saveAs(1)), second(saveAs(2));
  bool seen[4] = {};
  const time_t limit = time(nullptr) + 60;
  for (int round = 0; round < 30 || !(seen[1] && seen[2] && seen[3]); ++round) {
    ASSERT_LT(time(nullptr), limit);
    const Writer victim(saveAs(3));
    for (int i = 0; i < 5; ++i) {
      const auto key = OpenServer(true);
      uint32_t a = 0, c = 0;
      VUnicodeString text;
      ASSERT_TRUE(key->ReadDword(L"A", a) && key->ReadDword(L"C", c));
      EXPECT_EQ(a, c);
      EXPECT_TRUE(key->ReadString(L"B", text) && text.length() == 20000);
      seen[a] = true;
    }
  }
  EXPECT_TRUE(log_->texts.empty());
}

TEST_F(VIniFileKeyTest, SubKeys) {
  const auto key = OpenServer();
  for (const wchar_t* path : {L"A", L"A/deep", L"B", L"C.txt"}) {
    EXPECT_FALSE(key->HasSubKey(path));
    key->OpenSubKey(path)->WriteDword(L"Number", 1);
    EXPECT_TRUE(key->HasSubKey(path));
  }
  WriteTestFile(folder_ / "store/Server/.ini", "");
  WriteTestFile(folder_ / "store/Server/D.txt", "");
  EXPECT_EQ(key->GetSubKeys(), (std::vector<VUnicodeString>{L"A", L"B", L"C.txt"}));
  EXPECT_TRUE(key->DeleteSubKey(L"A"));
  EXPECT_FALSE(key->HasSubKey(L"A"));
  EXPECT_TRUE(key->DeleteSubKey(L"A"));
  EXPECT_EQ(key->GetSubKeys().size(), 2u);
  EXPECT_TRUE(key->OpenSubKey(L"Nothing")->GetSubKeys().empty());
}
